import { expect, test, vi } from 'vitest';
import { startDesktopNotices } from '../desktop/desktop-notices.ts';
import { anna } from '../sample-mail/people.ts';
import { openProgram } from './harness.ts';

/**
 * The sender also serves as Message-ID, so letters need different senders to count as different
 * messages. Base64 keeps the Russian subject within ASCII.
 */
const letter = (from: string, subject: string) => ({
  source: Buffer.from(
    [
      `From: ${from}`,
      `To: ${anna.address}`,
      `Subject: =?utf-8?B?${Buffer.from(subject).toString('base64')}?=`,
      `Date: ${new Date().toUTCString()}`,
      `Message-ID: <${from}>`,
      ...['', 'text', ''],
    ].join('\r\n'),
  ),
});

test('new mail goes where its rule says, the rest is announced, and a click opens it', async () => {
  await using app = await openProgram();
  const desktop = await startDesktopNotices(app.env);
  const account = (await app.call('getState')).accounts.find(({ email }) => email === anna.address);
  const accountId = account?.id ?? '';
  const rule = {
    id: 'shop',
    accountId,
    from: 'shop@',
    subject: '',
    enabled: true,
    action: 'archive' as const,
  };
  await app.call('setMailRules', [rule]);
  const preferences = await app.call('getNotificationPreferences');
  const wanted = { ...preferences, accountIds: [accountId], showPreview: true };
  /** Saving the settings makes the program check for new mail at once. */
  const receive = async (...letters: ReturnType<typeof letter>[]) => {
    await app.imap.addMessages(anna.address, 'INBOX', letters);
    await app.call('setNotificationPreferences', wanted);
  };
  // The first check only remembers which messages exist.
  for (let number = 1; desktop.shown.length === 0; number += 1) {
    await receive(letter(`first${number}@example.org`, 'Первое'));
    // A timeout is no failure here: the letter may have been part of the first check, so the loop
    // sends another from a new address, first2@ after first1@.
    await vi.waitUntil(() => desktop.shown.length > 0, 2_000).catch(() => {});
  }
  desktop.shown.length = 0;

  await receive(letter('shop@example.org', 'Скидки'), letter('dina@example.org', 'Каталог готов'));
  const notice = { title: 'Каталог готов', body: 'dina@example.org' };
  await vi.waitUntil(() => desktop.shown.some(({ title }) => title === notice.title));
  const outcome = async () => (await app.call('getMailRules'))[0]?.outcome;
  // Once the rule has counted its success, the shop letter has been dealt with, and a missing
  // notice for it means something.
  await vi.waitUntil(async () => (await outcome())?.succeeded === 1);

  desktop.click();
  await app.page.getByRole('heading', { name: 'Каталог готов' }).waitFor();
  const find = async (folder: string, wanted: string) => {
    const { messages } = await app.call('listMessages', { accountId, folder });
    return messages.find(({ subject }) => subject === wanted);
  };
  const archived = await vi.waitUntil(() => find('archive', 'Скидки'));
  // Late notices for the first letters are left out; of the rest there must be exactly one.
  expect(desktop.shown.filter(({ title }) => title !== 'Первое')).toEqual([notice]);

  // A letter that the user moves back to the inbox is not new.
  await app.call('batchMessages', [{ ...archived, action: 'move', destination: 'INBOX', summary: archived }]);
  // The list finds this letter long before the next check for new mail.
  await app.imap.addMessages(anna.address, 'INBOX', [letter('egor@example.org', 'Ключи у вахтёра')]);
  await app.page.getByRole('button', { name: 'Обновить почту' }).click();
  const isAnnounced = () => desktop.shown.some(({ title }) => title === 'Ключи у вахтёра');
  await vi.waitUntil(isAnnounced, 10_000);
  // The moved letter is still unread and still in the inbox, so neither having been read nor the
  // rule explains the missing notice. The notice for the later letter shows that a check has run
  // since the move.
  expect(await find('inbox', 'Скидки')).toMatchObject({ read: false });
  expect(desktop.shown.some(({ title }) => title === 'Скидки')).toBe(false);
  desktop.close();
});
