import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { syncAccount } from '../../tools/sandbox/sync-account.ts';
import { callBridge } from '../../tools/sandbox/window-access.ts';
import { sampleAccounts } from '../sample-mail/mailboxes.ts';
import { unreachable } from '../stand-ins/plays.ts';
import { openProgram } from './harness.ts';

test('a mailbox appears on the other computer of the same person; renamed on both, the user chooses', async () => {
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

  async function rename(page: Page, displayName: string) {
    const own = (await callBridge(page, 'getState')).accounts.find(({ email }) => email === anna?.email);
    await callBridge(page, 'updateAccount', { id: own?.id ?? '', displayName, ...servers });
  }
  const restore = app.syncService.always('*', unreachable());
  await rename(here, 'Анна дома');
  await rename(there, 'Анна в студии');
  restore();
  for (const page of [here, there]) await callBridge(page, 'syncRunAuto');
  const button = (name: string | RegExp) => there.getByRole('button', { name });
  await button(/Изменения на обоих компьютерах/).click();
  await button('Получить с сервера').click();
  await button('Взять из копии').click();
  await button('Применить').click();
  await there.getByText('Заменено: 1').waitFor();
  expect((await callBridge(there, 'getState')).accounts).toContainEqual(
    expect.objectContaining({ email: anna.email, displayName: 'Анна дома' }),
  );
  expect(app.syncService.malformed).toEqual([]);
});

test('a letter begun in one window goes on in the other, and two who write at once lose nothing', async () => {
  await using app = await openProgram({ devices: 2, account: false, messages: 1 });
  const [here, there] = app.devices.map(({ page }) => page);
  if (!here || !there) throw new Error('Two computers are needed');
  for (const page of [here, there]) {
    await callBridge(page, 'syncAuth', { mode: 'login', ...syncAccount });
    await callBridge(page, 'syncRunAuto');
  }
  const inAll = { exact: true };
  const saved = (page: typeof here) => page.getByText('Сохранено на всех устройствах').waitFor();
  const write = async (page: typeof here, text: string) => {
    await page.getByLabel('Текст письма', inAll).click();
    await page.keyboard.press('Control+End');
    await page.keyboard.type(text);
  };
  await here.getByRole('button', { name: /^Написать/ }).click();
  await here.getByLabel('Кому', inAll).fill('boris@example.test');
  await write(here, 'Начато здесь.');
  await saved(here);

  await there.getByRole('button', { name: /^Черновики/ }).click();
  await there.getByText('Начато здесь.').click();
  await write(there, ' Дописано там.');
  await saved(there);
  await write(here, ' И здесь.');
  await here.getByRole('button', { name: 'Сохранить как копию' }).click();
  await here.getByRole('dialog').waitFor({ state: 'detached' });
  const { drafts } = await callBridge(here, 'getState');
  expect(drafts.map(({ text }) => text).toSorted()).toEqual([
    'Начато здесь. Дописано там.',
    'Начато здесь. И здесь.',
  ]);
  expect(app.syncService.malformed).toEqual([]);
});
