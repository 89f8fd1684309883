import { expect, test } from 'vitest';
import { sampleAccounts } from '../sample-mail/mailboxes.ts';
import { openProgram } from './harness.ts';

test('a first mailbox is connected after a refused password, its folders and password are changed, and it is removed', async () => {
  const [anna] = sampleAccounts;
  if (!anna) throw new Error('No sample account');
  await using app = await openProgram({ account: false });
  const { page, imap, smtp } = app;
  const field = (label: string) => page.getByLabel(label, { exact: true });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const chooseInMenu = async (folder: string, action: string) => {
    await button(folder).click({ button: 'right' });
    await page.getByRole('menuitem', { name: action }).click();
  };

  await button('Подключить почтовый аккаунт').click();
  await button('Другая почта').click();
  await field('Почтовый адрес').fill(anna.email);
  await field('IMAP-сервер').fill(imap.host);
  await field('Порт IMAP (TLS)').fill(String(imap.port));
  await field('SMTP-сервер').fill(smtp.host);
  await field('Порт SMTP').fill(String(smtp.port));
  await field('Пароль для почтовой программы').fill('wrong');
  await page.keyboard.press('Enter');
  await page.getByRole('alert').getByText('сервер отклонил вход').waitFor();
  expect((await app.call('getState')).accounts).toEqual([]);
  await field('Пароль для почтовой программы').fill(anna.password);
  await page.keyboard.press('Enter');
  await page.getByText('Почтовый аккаунт подключён').waitFor();

  await button(anna.email).click();
  await button('Создать папку').click();
  await field('Название папки').fill('Счета');
  await page.keyboard.press('Enter');
  await page.getByText('Папка создана').waitFor();
  await chooseInMenu('Счета', 'Переименовать папку');
  await field('Название папки').fill('Счета и чеки');
  await page.keyboard.press('Enter');
  await page.getByText('Папка переименована').waitFor();
  // The rail has a button of the same name.
  await button('Счета и чеки').dragTo(button('Уведомления').last());
  await page.getByText('Папка перемещена').waitFor();
  await button('Счета и чеки').and(page.getByTitle('Уведомления/Счета и чеки')).waitFor();
  await chooseInMenu('Счета и чеки', 'Удалить папку');
  await page.getByText('Папка «Уведомления/Счета и чеки»').waitFor();
  await button('Удалить').click();
  await page.getByText('Папка удалена').waitFor();
  await button('Счета и чеки').waitFor({ state: 'detached' });

  imap.changeUser({ ...anna, password: 'other' });
  await imap.stop();
  await imap.start();
  await button('Обновить почту').click();
  await page.getByRole('alert').getByText('сервер отклонил вход').waitFor();
  imap.changeUser(anna);
  await chooseInMenu(anna.email, 'Настройки аккаунта');
  await field('Пароль для почтовой программы').fill(anna.password);
  await button('Проверить и сохранить').click();
  await page.getByText('Настройки почтового аккаунта сохранены').waitFor();
  await page.getByRole('alert').waitFor({ state: 'detached' });

  await button('Настройки').click();
  await button(`Удалить аккаунт ${anna.email}`).click();
  await button('Удалить').click();
  await button('Подключить первый аккаунт').waitFor();
  expect((await app.call('getState')).accounts).toEqual([]);
});
