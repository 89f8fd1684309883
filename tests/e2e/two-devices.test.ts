import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { outlookTokens } from '../../tools/sandbox/connected-mail.ts';
import { syncAccount } from '../../tools/sandbox/sync-account.ts';
import { callBridge } from '../../tools/sandbox/window-access.ts';
import { sampleAccounts } from '../sample-mail/mailboxes.ts';
import { annaAtHome, annaOnTrips, type Person } from '../sample-mail/people.ts';
import { unreachable } from '../stand-ins/plays.ts';
import { openProgram } from './harness.ts';
import { personAt } from './person.ts';

test("a mailbox appears on the person's other computer, and if both rename it, the user chooses", async () => {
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

test('a draft begun in one window can be continued in the other, and simultaneous changes are not lost', async () => {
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
    const { click, press, type } = personAt(page);
    await click(page.getByLabel('Текст письма', inAll));
    await press('Control+End');
    await type(text);
  };
  await here.getByRole('button', { name: /^Написать/ }).click();
  await personAt(here).write(here.getByLabel('Кому', inAll), 'boris@example.test');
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

  await here.getByRole('button', { name: /^Написать/ }).click();
  await personAt(here).write(here.getByLabel('Кому', inAll), 'boris@example.test');
  await write(here, 'Ещё одно.');
  await saved(here);
  for (const { id } of (await callBridge(there, 'getState')).accounts) {
    await callBridge(there, 'disconnectCloudMailbox', { accountId: id });
  }
  await here.getByRole('button', { name: 'Отправить' }).click();
  await here.getByRole('dialog').getByText('Почта требует повторного подключения').waitFor();
  expect(app.syncService.malformed).toEqual([]);
});

test("an Outlook or Gmail mailbox connected in one window works in the other, with the service's tokens", async () => {
  await using app = await openProgram({ devices: 2, account: false, messages: 1 });
  const [here, there] = app.devices.map(({ page }) => page);
  if (!here || !there) throw new Error('Two computers are needed');
  for (const page of [here, there]) await callBridge(page, 'syncAuth', { mode: 'login', ...syncAccount });
  const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).first().click();
  const mailbox = async (page: Page, { address }: Person) => {
    const { accounts } = await callBridge(page, 'getState');
    return { accountId: accounts.find(({ email }) => email === address)?.id ?? '' };
  };
  const outlook = (page: Page) => mailbox(page, annaOnTrips);

  await press(here, 'Добавить почту');
  await press(here, /Outlook/);
  await press(here, 'Подключить на всех устройствах');
  await here.getByText('Почтовый аккаунт подключён').waitFor();
  await callBridge(there, 'syncRunAuto');
  await press(there, annaOnTrips.address);

  await there.getByText('Билеты до Выборга').first().click();
  const letter = there.frameLocator('.mail-frame').frameLocator('iframe');
  await letter.getByText('Суббота, 9:12').waitFor();
  await press(there, 'В архив');

  const letterBack = {
    to: 'vera@lind.example',
    cc: '',
    bcc: '',
    subject: 'Едем',
    text: 'Уже в вагоне',
    attachments: [],
  };
  await callBridge(there, 'sendMessage', { ...(await outlook(there)), ...letterBack });
  const subjects = async (folder: string) => {
    const { messages } = await callBridge(here, 'listMessages', { ...(await outlook(here)), folder });
    return messages.map(({ subject }) => subject);
  };
  // After the first refusal, the service replaces the token for all devices.
  outlookTokens.revoke();
  await expect.poll(() => subjects('Архив')).toEqual(['Билеты до Выборга']);
  await expect.poll(() => subjects('Отправленные')).toEqual(['Едем', 'Re: Комната у крепости']);

  await callBridge(there, 'disconnectCloudMailbox', await outlook(there));
  await press(here, annaOnTrips.address);
  await here.getByText(/Почта требует повторного подключения/).waitFor();
  await press(here, 'Настроить');
  await press(here, 'Подключить снова');
  await here.getByText('Комната у крепости').first().waitFor();

  const gmail = await mailbox(here, annaAtHome);
  await callBridge(here, 'disconnectCloudMailbox', gmail);
  const again = await callBridge(here, 'connectCloudMailbox', { provider: 'gmail', ...gmail });
  expect(again.cloudConnection?.status).toBe('connected');
  expect(app.syncService.malformed).toEqual([]);
});
