/*
 * Plays a Gmail mailbox through the simulated service and checks what the mail access reports
 * about it. The first two tests hand the position of one page to the next request, as a running
 * program would, and break something in between: page tokens, the history, or the moment when a
 * letter arrives. The last one follows a reminder from Gmail's message id to a numbered message
 * and back.
 */
import { expect, test } from 'vitest';
import { openGmail } from '../../tests/google-services/gmail-computer.ts';
import { plainLetter } from '../../tests/google-services/gmail-sample-mail.ts';
import type { InboxPosition } from '../mail/access/mail-access.ts';

test('new mail is reported once, in pages, whatever part of the position is lost', async () => {
  const { google, mailbox, mail, account } = openGmail();
  const receive = (subject: string, labelIds = ['INBOX', 'UNREAD']) =>
    mailbox.receive({ source: plainLetter({ subject }), labelIds });
  const look = async (position?: InboxPosition, includeRead = false) => {
    const page = await mail.inboxNotificationPage(account, position, { includeRead });
    return { ...page, subjects: page.messages.map(({ subject }) => subject) };
  };
  // Without a position, the first look only notes where the history stands now, so mail that is
  // already there isn't news.
  receive('Старое');
  const first = await look();
  expect(first.subjects).toEqual([]);
  receive('Прочитано', ['INBOX']);
  receive('Спам', ['SPAM', 'UNREAD']);
  receive('Выброшено', ['INBOX', 'UNREAD', 'TRASH']);
  for (let count = 1; count <= 30; count += 1) receive(`Новое ${count}`);

  // A page covers 25 history records, not 25 reported letters. The read one, the spam and the
  // trashed one use up three, which leaves 22 of the 30 new ones.
  const second = await look(first.position);
  expect(second.subjects).toEqual(Array.from({ length: 22 }, (_, index) => `Новое ${index + 1}`));
  expect(second.messages[0]).toMatchObject({ folder: 'INBOX', arrivalAt: expect.any(Number) });
  expect((await look(first.position, true)).subjects[0]).toBe('Прочитано');
  const rest = Array.from({ length: 8 }, (_, index) => `Новое ${index + 23}`);
  expect((await look(second.position)).subjects).toEqual(rest);
  // The position holds a page token and also the last record reported. When the token is refused,
  // reading starts again after that record, so the remaining 8 letters come without the first 22.
  google.expirePageTokens();
  const third = await look(second.position);
  expect(third.subjects).toEqual(rest);
  expect((await look(third.position)).subjects).toEqual([]);

  // Lies in the gap that the history no longer covers. The look returns a fresh position and no
  // letters, and only what arrives after it is reported.
  receive('Пропущено');
  mailbox.history.expire();
  const fourth = await look(third.position);
  expect(fourth.subjects).toEqual([]);
  receive('После');
  expect((await look(fourth.position)).subjects).toEqual(['После']);
});

test('a letter that arrives while pages are read is reported later, even if none of them contains it', async () => {
  const { google, mailbox, mail, account } = openGmail();
  const receive = (subject: string) => mailbox.receive({ source: plainLetter({ subject }) });
  let { position } = await mail.inboxNotificationPage(account);
  // One more than the 25 records of a page, so the next request continues with a page token.
  for (let count = 1; count <= 26; count += 1) receive(`Новое ${count}`);
  ({ position } = await mail.inboxNotificationPage(account, position));
  // The letter arrives before Gmail answers, and its record is cut from the reply. The position
  // must therefore follow the last record read, not the newest history id, which may already
  // include this letter.
  google.next('GET /history', async (answer) => {
    receive('Тем временем');
    const reply = (await (await answer()).json()) as { history: unknown[] };
    return Response.json({ ...reply, history: reply.history.slice(0, 1) });
  });
  const last = await mail.inboxNotificationPage(account, position);
  const next = await mail.inboxNotificationPage(account, last.position);
  expect([last, next].map(({ messages }) => messages.map(({ subject }) => subject))).toEqual([
    ['Новое 26'],
    ['Тем временем'],
  ]);
});

test('a reminder finds its message on every computer', async () => {
  const { mailbox, mail, account, reminders } = openGmail();
  // The reminder carries Gmail's id and no uid, because uids come from each computer's own index.
  const { id: emailId } = mailbox.receive({ source: plainLetter() });
  const found = await reminders.resolveMailReminder(account, { folder: 'INBOX', emailId });
  expect(await mail.readMessage(account, found)).toMatchObject({ emailId });
  expect(await reminders.reminderEmailId(account, found)).toBe(emailId);
  const gone = { code: 'NOT_FOUND' };
  // The uid in `found` is valid but belongs to another id, so the two must be compared.
  await expect(reminders.reminderEmailId(account, { ...found, emailId: 'other' })).rejects.toMatchObject(
    gone,
  );
  await expect(reminders.resolveMailReminder(account, { folder: 'Trash', emailId })).rejects.toMatchObject(
    gone,
  );
  mailbox.deleteForever(emailId);
  await expect(reminders.resolveMailReminder(account, { folder: 'INBOX', emailId })).rejects.toMatchObject(
    gone,
  );
});
