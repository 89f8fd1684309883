/*
 * Takes one mailbox through its whole life in the window: a refused login, a successful one,
 * folder changes, a password that stops working, its repair and the removal. The steps share one
 * program and one IMAP server, whose accepted password the test switches midway. Before each
 * following step the test waits for the message that reports the last one, and at both ends it
 * asks the bridge whether an account is stored.
 */
import { expect, test } from 'vitest';
import { answerKeyringPrompt } from '../desktop/keyring-prompt.ts';
import { sampleAccounts } from '../sample-mail/mailboxes.ts';
import { openProgram } from './harness.ts';

test('a first mailbox is connected after a refused password, its folders and password are changed, and it is removed', async () => {
  const [anna] = sampleAccounts;
  if (!anna) throw new Error('No sample account');
  await using app = await openProgram({ account: false, keyring: 'new' });
  const { page, person, imap, smtp } = app;
  const field = (label: string) => page.getByLabel(label, { exact: true });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const chooseInMenu = async (folder: string, action: string) => {
    await person.click(button(folder), { button: 'right' });
    await person.click(page.getByRole('menuitem', { name: action }));
  };

  await person.click(button('Подключить почтовый аккаунт'));
  await person.click(button('Другая почта'));
  await person.write(field('Почтовый адрес'), anna.email);
  await person.write(field('IMAP-сервер'), imap.host);
  await person.write(field('Порт IMAP (TLS)'), String(imap.port));
  await person.write(field('SMTP-сервер'), smtp.host);
  await person.write(field('Порт SMTP'), String(smtp.port));
  await person.write(field('Пароль для почтовой программы'), 'wrong');
  await person.press('Enter');
  await page.getByRole('alert').getByText('сервер отклонил вход').waitFor();
  // A refused login must leave no half-made account behind.
  expect((await app.call('getState')).accounts).toEqual([]);
  // Only the password is written again, so the form must have kept the servers and ports after the
  // refusal.
  await person.write(field('Пароль для почтовой программы'), anna.password);
  await person.press('Enter');
  const connected = page.getByText('Почтовый аккаунт подключён');
  // The callback tells the helper whether the success text can be seen yet.
  await answerKeyringPrompt(app.env, 'choose', () => connected.isVisible());

  await button(anna.email).click();
  await person.click(button('Создать папку'));
  await person.write(field('Название папки'), 'Счета');
  await person.press('Enter');
  await page.getByText('Папка создана').waitFor();
  await chooseInMenu('Счета', 'Переименовать папку');
  await person.write(field('Название папки'), 'Счета и чеки');
  await person.press('Enter');
  await page.getByText('Папка переименована').waitFor();
  // The sidebar has a button of the same name.
  await button('Счета и чеки').dragTo(button('Уведомления').last());
  await page.getByText('Папка перемещена').waitFor();
  // Name and title must belong to the same element: the title holds the full path and so proves
  // the new parent folder.
  await button('Счета и чеки').and(page.getByTitle('Уведомления/Счета и чеки')).waitFor();
  await chooseInMenu('Счета и чеки', 'Удалить папку');
  await page.getByText('Папка «Уведомления/Счета и чеки»').waitFor();
  await person.click(button('Удалить'));
  await page.getByText('Папка удалена').waitFor();
  await button('Счета и чеки').waitFor({ state: 'detached' });

  const archiveError = async () => (await app.call('getMailArchiveStatus')).accounts[0]?.error;
  imap.changeUser({ ...anna, password: 'other' });
  // A connection that has already logged in would not notice the new password. The restart breaks
  // it, and the program has to log in again.
  await imap.stop();
  await imap.start();
  await person.click(button('Обновить почту'));
  await page.getByRole('alert').getByText('сервер отклонил вход').waitFor();
  // Polled, because the archive may meet the refusal later than the window does.
  await expect.poll(archiveError).toContain('сервер отклонил вход');
  // From here the server accepts the first password again, so saving it in the settings can
  // succeed.
  imap.changeUser(anna);
  await chooseInMenu(anna.email, 'Настройки аккаунта');
  await person.write(field('Пароль для почтовой программы'), anna.password);
  await person.click(button('Проверить и сохранить'));
  await page.getByText('Настройки почтового аккаунта сохранены').waitFor();
  // Read once without polling: when the success text appears, the archive's error must already be
  // cleared.
  expect(await archiveError()).toBeUndefined();
  await page.getByRole('alert').waitFor({ state: 'detached' });

  await person.click(button('Настройки'));
  await person.click(button(`Удалить аккаунт ${anna.email}`));
  await person.click(button('Удалить'));
  await button('Подключить первый аккаунт').waitFor();
  expect((await app.call('getState')).accounts).toEqual([]);
});
