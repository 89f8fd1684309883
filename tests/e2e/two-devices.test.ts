import { expect, test } from 'vitest';
import { syncAccount } from '../../tools/sandbox/sync-account.ts';
import { callBridge } from '../../tools/sandbox/window-access.ts';
import { sampleAccounts } from '../sample-mail/mailboxes.ts';
import { openProgram } from './harness.ts';

test('a mailbox that is added on one computer appears on the other one of the same person', async () => {
  await using app = await openProgram({ devices: 2, account: false, messages: 1 });
  const [here, there] = app.devices.map(({ page }) => page);
  const [anna] = sampleAccounts;
  if (!here || !there || !anna) throw new Error('Two computers and a mailbox are needed');
  for (const page of [here, there]) await callBridge(page, 'syncAuth', { mode: 'login', ...syncAccount });

  const server = ({ host, port }: { host: string; port: number }) => ({ host, port, secure: true });
  const servers = { imap: server(app.imap), smtp: server(app.smtp) };
  await callBridge(here, 'addAccount', { provider: 'custom', ...anna, ...servers });
  for (const page of [here, there]) await callBridge(page, 'syncRunAuto');
  const { accounts } = await callBridge(there, 'getState');
  expect(accounts.map(({ email }) => email)).toContain(anna.email);
  expect(app.syncService.malformed).toEqual([]);
});
