import { setTimeout as delay } from 'node:timers/promises';
import { type Sandbox, startSandbox } from '../sandbox/sandbox.ts';
import { callBridge } from '../sandbox/window-access.ts';
import type { Measurement } from './measurements.ts';

const MINUTES = 10;
const PER_HOUR = 60 / MINUTES;
const MAILBOXES = 2;
const MESSAGES = 5_000;

/** What mailboxes that nobody uses ask of their server in an hour, by the log of the server. */
export async function idleLine(): Promise<Measurement[]> {
  const sandbox = await startSandbox({ hidden: true, messages: MESSAGES });
  while (await isLoading(sandbox)) await delay(1_000);
  const { imap, page } = sandbox;
  // The log counts the bytes of a connection when it ends.
  await imap.stop();
  const { length } = await imap.log();
  await imap.start();
  await delay(MINUTES * 60_000);
  const { accounts } = await callBridge(page, 'getState');
  for (const { id } of accounts) await callBridge(page, 'removeAccount', id);
  await delay(1_000);
  const log = (await imap.log()).slice(length);
  await sandbox.close();

  const bytes = [...log.matchAll(/ in=(\d+) out=(\d+)/g)].map(([, sent, got]) => Number(sent) + Number(got));
  const perMailbox = (amount: number) => (amount * PER_HOUR) / MAILBOXES;
  // Each mailbox has to sign in anew after the restart.
  const signIns = (log.match(/ Login: /g)?.length ?? 0) - MAILBOXES;
  return [
    { name: 'sign-ins of an idle mailbox in an hour', value: perMailbox(signIns), unit: 'sign-ins', goal: 6 },
    {
      name: 'traffic of an idle mailbox in an hour',
      value: perMailbox(bytes.reduce((sum, amount) => sum + amount, 0)) / 1000,
      unit: 'kB',
      goal: 500,
    },
  ];
}

async function isLoading({ page }: Sandbox): Promise<boolean> {
  const { accounts } = await callBridge(page, 'getMailArchiveStatus');
  return (
    accounts.length < MAILBOXES ||
    accounts.some(({ folders, completedFolders }) => folders === 0 || completedFolders < folders)
  );
}
