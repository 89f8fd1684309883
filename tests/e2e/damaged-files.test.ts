import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { syncAccount } from '../../tools/sandbox/sync-account.ts';
import { callBridge, startProgram } from '../../tools/sandbox/window-access.ts';
import { isWholeCopy } from '../archive/whole-copy.ts';
import { annaAtHome } from '../sample-mail/people.ts';
import { openProgram } from './harness.ts';
import { personAt } from './person.ts';

test('damaged profile files cost no letter, draft or mailbox', async () => {
  await using app = await openProgram({ messages: 1 });
  await app.call('syncAuth', { mode: 'login', ...syncAccount });
  await app.call('syncRunAuto');
  await app.call('setMailArchivePaused', false);
  const isWhole = async (page = app.page) => {
    const { accounts } = await callBridge(page, 'getMailArchiveStatus');
    return accounts.every(isWholeCopy);
  };
  await vi.waitUntil(() => isWhole(), { interval: 300 });
  const { accounts } = await app.call('getState');
  await app.call('saveDraft', {
    accountId: accounts[0]?.id ?? '',
    to: '',
    subject: 'Список покупок',
    text: 'Чай',
  });
  await app.call('setAppearance', { preferences: { theme: 'dark' } });
  // The files may be spoiled only after the program has ended, because a running one could still
  // write to them.
  await app.page.close();
  await app.ended;

  const indexes = [
    'gmail-identity.sqlite',
    'mail-archive/archive.sqlite',
    'gmail-mail-archive/archive.sqlite',
  ];
  for (const name of ['accounts.vault', ...indexes]) {
    const file = join(app.profile, name);
    const content = await readFile(file);
    // The length stays the same and the first half survives: of 4096 bytes, those from 2048 on
    // become 0x5a.
    await writeFile(file, content.fill(0x5a, content.length >> 1));
  }

  await using program = await startProgram(app.env, app.standIns);
  const { page } = program;
  const person = personAt(page);
  await person.click(page.getByRole('button', { name: annaAtHome.address }).first());
  await person.click(page.getByLabel('Список писем').getByText('Рисунок на выставку'));
  await page.getByRole('heading', { name: 'Рисунок на выставку' }).waitFor();
  expect((await callBridge(page, 'getState')).drafts).toMatchObject([{ subject: 'Список покупок' }]);
  // The new page must be passed, because the default belongs to the closed program.
  await vi.waitUntil(() => isWhole(page), { interval: 300 });
});
