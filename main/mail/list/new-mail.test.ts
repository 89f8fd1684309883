/*
 * Checks the polling for new inbox mail and the lookup behind a reminder. The first test hands
 * each returned position to the next call, as a caller has to, while the mailbox grows, is
 * restored from a backup and gets a new UIDVALIDITY. A scripted server supplies an incomplete
 * answer for the second test. The last one takes the current UIDVALIDITY from a notification page
 * and then spoils one field of the reference at a time.
 */
import { expect, test } from 'vitest';
import { startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { startScriptedImap } from '../../../tests/mail-servers/scripted-imap.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { resolveMailReminder } from '../read/mail-reminder.ts';
import { mailServiceContext } from '../service/mail-service-context.ts';
import { inboxNotificationPage } from './new-mail.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const context = mailServiceContext();
/**
 * Both ends are included, so letters(4, 23) makes 20. In a new inbox the subject equals the UID,
 * which lets the positions below be compared with subjects.
 */
const letters = (from: number, to: number, read = false) =>
  Array.from({ length: to - from + 1 }, (_, index) => ({ source: `Subject: ${from + index}\r\n\r\n`, read }));

test('new mail is reported once, oldest first, in pages of sixteen', async () => {
  await using server = await startDovecot({ users: [user] });
  const account = testAccount(user, server);
  await server.addMessages(user.email, 'INBOX', letters(1, 3));

  const first = await inboxNotificationPage(context, account);
  // Without a position the three letters already present aren't reported. The position starts
  // behind them.
  expect(first).toMatchObject({ messages: [], position: { uid: 3 }, head: { uid: 3 } });
  await server.backUp(user.email);

  await server.addMessages(user.email, 'INBOX', [...letters(4, 23), ...letters(24, 24, true)]);
  const second = await inboxNotificationPage(context, account, first.position);
  expect(second.messages.map(({ subject }) => subject)).toEqual(
    letters(4, 19).map((_, index) => String(index + 4)),
  );
  // Of the 20 unread letters 4 to 23, the page takes 16 and stops at UID 19, although the inbox
  // already reaches 24.
  expect(second).toMatchObject({ position: { uid: 19 }, head: { uid: 24 } });
  expect(second.messages[0]?.arrivalAt).toBeGreaterThan(Date.now() - 60_000);

  const third = await inboxNotificationPage(context, account, second.position);
  expect(third.messages.map(({ subject }) => subject)).toEqual(['20', '21', '22', '23']);
  // The position also passes letter 24, which was left out because it is read. Otherwise it would
  // be examined on each call.
  expect(third.position).toEqual(third.head);

  await server.restore(user.email);
  // The backup was made at UID 3, so the inbox now ends below the position 24. This call only
  // moves the position back; with the old one, letter 30 would go unnoticed.
  const before = await inboxNotificationPage(context, account, third.position);
  await server.addMessages(user.email, 'INBOX', letters(30, 30));
  const after = await inboxNotificationPage(context, account, before.position);
  expect(after.messages.map(({ subject }) => subject)).toEqual(['30']);

  await server.renewUidValidity(user.email, 'INBOX');
  // UIDs from before the renewal mean nothing now, so the position jumps to the new head and
  // nothing is reported.
  const renewed = await inboxNotificationPage(context, account, after.position);
  expect(renewed).toMatchObject({ messages: [], position: renewed.head });
});

test("if the server doesn't report the newest letter, old ones are not counted as new later", async () => {
  // The answer to SELECT lacks UIDNEXT and FETCH returns no row, so the highest UID can't be
  // learned. A guess such as 0 would make all three letters look new on the next call, so the call
  // must fail.
  await using server = await startScriptedImap({
    SELECT: '* 3 EXISTS\n* OK [UIDVALIDITY 7] ok\n$ OK [READ-WRITE]',
    FETCH: '$ OK',
  });
  const look = inboxNotificationPage(context, testAccount(user, server));
  await expect(look).rejects.toMatchObject({ code: 'ARCHIVE_UIDNEXT' });
});

test('a reminder finds its message or gets the reason for the failure', async () => {
  await using server = await startDovecot({ users: [user] });
  const account = testAccount(user, server);
  await server.addMessages(user.email, 'INBOX', letters(1, 1));
  const { uidValidity } = (await inboxNotificationPage(context, account)).head;
  const find = (ref: object) =>
    resolveMailReminder(context, account, { folder: 'INBOX', uid: 1, uidValidity, ...ref });

  expect(await find({})).toEqual({ accountId: account.id, folder: 'INBOX', uid: 1, uidValidity });
  await expect(find({ uid: 2 })).rejects.toMatchObject({ code: 'NOT_FOUND' });
  await expect(find({ folder: 'Нет такой' })).rejects.toMatchObject({ mailboxMissing: true });
  // '1' is well formed but isn't the folder's current version, while '01' is refused for its form
  // because of the leading zero.
  await expect(find({ uidValidity: '1' })).rejects.toMatchObject({ code: 'STALE_MAILBOX' });
  await expect(find({ uidValidity: '01' })).rejects.toMatchObject({ message: 'Некорректная версия папки.' });
});
