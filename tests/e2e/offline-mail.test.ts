/*
 * Checks that mail can be searched, read, saved and exported while the IMAP server is down, and
 * that the program takes over a change made elsewhere once it is back. The local copy must be
 * whole before the server stops, since all the offline steps live on it. A mail service created in
 * the test then plays the second device.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createMailService } from '../../main/mail/service/mail-service.ts';
import { isWholeCopy } from '../archive/whole-copy.ts';
import { startFileDialogs } from '../desktop/file-dialog.ts';
import { sampleAccounts } from '../sample-mail/mailboxes.ts';
import { testAccount } from '../test-account.ts';
import { openProgram } from './harness.ts';

test('mail stays at hand without its server, and agrees with it when the server is back', async () => {
  const [anna] = sampleAccounts;
  if (!anna) throw new Error('No sample account');
  await using app = await openProgram();
  const { page, person, letter, imap } = app;
  const list = page.getByLabel('Список писем');
  const button = (name: string | RegExp) => page.getByRole('button', { name });
  await vi.waitUntil(
    async () => {
      const { accounts } = await app.call('getMailArchiveStatus');
      return accounts.every(isWholeCopy);
    },
    { interval: 500 },
  );

  await imap.stop();
  // These words are in the middle of one letter.
  await person.write(page.getByLabel('Поиск писем'), 'наследники обещали');
  await list.getByText('1 письмо').waitFor();
  await list.getByText('Re: Подписи к работам, вторая редакция').click();
  await letter.getByText('Наследники обещали').waitFor();
  const file = join(app.profile, 'saved.txt');
  using dialogs = await startFileDialogs(app.env);
  dialogs.chosen = [file];
  await button(/Подписи, вторая редакция/).click();
  // Retried, because the file appears some time after the click; a failed read counts as not yet.
  await vi.waitFor(async () => expect(await readFile(file, 'utf8')).toContain('Причал'));
  await button('Закрыть поиск').click();

  const backup = join(app.profile, 'copy.velmora-mail');
  dialogs.chosen = [backup];
  await list.getByText('Встреча по смете').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Экспортировать выбранные письма…' }).click();
  await person.write(page.getByLabel('Фраза для файла'), 'двенадцать букв');
  await person.write(page.getByLabel('Повторите фразу'), 'двенадцать букв');
  await button('Сохранить копию').click();
  await page.getByText('Зашифрованная копия сохранена. Писем: 1').waitFor();
  // Latin-1 maps each byte to one character, so this compares the file's first eight bytes.
  expect((await readFile(backup)).toString('latin1', 0, 8)).toBe('VLMAIL01');
  await button('Снять выделение').click();

  await imap.start();
  const otherDevice = createMailService();
  const account = testAccount(anna, imap);
  const { messages } = await otherDevice.listMessages(account, { folder: 'INBOX' });
  const [moved] = messages.filter(({ subject }) => subject === 'Встреча по смете');
  if (!moved) throw new Error('The letter to move is missing');
  // The letter is archived on the server behind the program's back; after a refresh it must leave
  // the inbox list and appear in the archive.
  await otherDevice.batchMessages(account, { folder: 'INBOX', uids: [moved.uid], action: 'archive' });
  await button('Обновить почту').click();
  await list.getByText('Встреча по смете').waitFor({ state: 'detached' });
  await button('Архив').first().click();
  await list.getByText('Встреча по смете').waitFor();
  // Comes last, so that it covers the time without a server too.
  expect(app.programErrors()).toBe('');
});
