/*
 * Checks how letters, attachments, conversations and folders are read from a simulated Gmail, and
 * which error code each failure gives. Most tests start with withLetter, which delivers one letter
 * and lists it to get a valid reference. A test then either calls the mail interface directly or
 * first prepares an abnormal reply with google.next. A prepared reply has to be set before the
 * call that should receive it, because it answers the next request of that kind.
 */
import { randomBytes } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import { afterEach, expect, test, vi } from 'vitest';
import { openGmail } from '../../tests/google-services/gmail-computer.ts';
import { plainLetter } from '../../tests/google-services/gmail-sample-mail.ts';
import { refusedFor } from '../../tests/google-services/refusals.ts';
import { altered, inPieces, refused } from '../../tests/stand-ins/plays.ts';

// The slow-line test fakes the timers and doesn't restore them itself. Without this step, later
// tests would wait on a clock that stands still.
afterEach(() => {
  vi.useRealTimers();
});

/**
 * 3,145,728 bytes, which become 4,194,304 base64 characters.
 */
const LARGE_FILE_BYTES = 3 * 1024 * 1024;

/** A letter with one attachment, and the attachment's content. */
function letterWithFile(size: number) {
  const file = randomBytes(size);
  // Breaks the base64 text into lines of 76 characters, the longest that MIME allows. The large
  // file gives 55,188 full lines and a rest of 16 characters.
  const lines = file.toString('base64').replace(/.{76}/g, '$&\r\n');
  const source = [
    ...['From: boris@example.org', 'Subject: =?utf-8?B?0KHQvNC10YLQsA==?=', 'MIME-Version: 1.0'],
    ...[
      'Content-Type: multipart/mixed; boundary=x',
      '',
      '--x',
      'Content-Type: text/plain',
      '',
      'Here it is.',
    ],
    ...[
      '--x',
      'Content-Type: application/pdf; name=smeta.pdf',
      'Content-Transfer-Encoding: base64',
      '',
      lines,
    ],
    ...['--x--', ''],
  ].join('\r\n');
  return { file, source };
}

/**
 * The letter has to be listed before it can be read: a reference needs the number that this
 * computer uses for the message, and a number that was never listed is refused.
 */
async function withLetter(source = plainLetter(), labelIds = ['INBOX', 'UNREAD']) {
  const gmail = openGmail();
  const letter = gmail.mailbox.receive({ source, labelIds });
  const { messages } = await gmail.mail.listMessages(gmail.account, { folder: '@gmail/all' });
  const [ref] = messages;
  if (!ref) throw new Error('The letter is listed');
  // Reading the counts also resets them, so a test sees its own requests without the listing
  // above.
  gmail.google.countRequests();
  return { ...gmail, letter, ref };
}

test('a large letter is read with its attachment, and its backup is identical', async () => {
  const { file, source } = letterWithFile(LARGE_FILE_BYTES);
  const { mail, account, ref, letter } = await withLetter(source);
  const read = await mail.readMessage(account, { ...ref, markRead: false });
  // `read` stays false because markRead is off and the letter was delivered with UNREAD. The
  // attachment's size counts the decoded bytes, not the longer base64 text.
  expect(read).toMatchObject({
    subject: 'Смета',
    text: 'Here it is.',
    read: false,
    hasAttachments: true,
    attachments: [{ index: 0, filename: 'smeta.pdf', size: file.length }],
  });
  const [attachment] = await mail.readAttachments(account, ref, [0]);
  expect(Buffer.from(attachment?.contentBase64 ?? '', 'base64').equals(file)).toBe(true);
  await mail.withRawMessages(account, [ref], async (stream, size) => {
    const raw = await buffer(stream);
    // The size given to the consumer must equal the number of bytes in the stream, and those bytes
    // must be the source unchanged.
    expect([raw.length, raw.equals(Buffer.from(letter.source))]).toEqual([size, true]);
  });
});

test('a backup continues when the access token expires between two letters', async () => {
  const { google, mailbox, mail, account, ref } = await withLetter('Subject: x\r\n\r\ntext');
  let read = 0;
  // The same letter is requested twice. The token is revoked while the first copy is consumed, so
  // the second download has to begin a new operation and repeat the request.
  await mail.withRawMessages(account, [ref, ref], async () => {
    google.revokeTokens(mailbox.email);
    read += 1;
  });
  expect(read).toBe(2);
});

test('a letter gets enough time on a slow line, and a request without any data ends', async () => {
  const { google, mail, account, ref } = await withLetter();
  // Only these two timers are faked, so promises and streams go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // The clock moves 5 seconds at a time while the body arrives in pieces. The read must succeed,
  // because the limit applies to silence and not to the whole download.
  google.next(
    'GET /messages/{id}',
    inPieces(() => vi.advanceTimersByTime(5_000)),
  );
  expect(await mail.readMessage(account, ref)).toMatchObject({ subject: 'Привет' });

  const late = google.hold('GET /messages/{id}');
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it occurs.
  const reading = expect(mail.readMessage(account, ref)).rejects.toMatchObject({ code: 'GMAIL_API_NETWORK' });
  await late.done;
  vi.advanceTimersByTime(20_000);
  await reading;
  late.release();
});

// Each case spoils one field of a valid reference. The mailbox is compared first, then the number
// is looked up and the folder found. The last case is noticed only after the download, from the
// letter's labels.
test.each([
  ['of another mailbox', { uidValidity: '5' }, 'STALE_MAILBOX'],
  ['that was never listed', { uid: 9 }, 'NOT_FOUND'],
  ['of a folder that is gone', { folder: 'Дела' }, 'FOLDER_MISSING'],
  ['that has left its folder', { folder: 'Trash' }, 'NOT_FOUND'],
])('a message %s is not read', async (_, change, code) => {
  const { mail, account, ref } = await withLetter();
  await expect(mail.readMessage(account, { ...ref, ...change })).rejects.toMatchObject({ code });
});

// 31,457,281 is one byte more than 30 MiB, and this estimate alone is enough for a refusal.
// 41,943,052 base64 characters stand for 31,457,289 bytes, 9 more than 30 MiB.
test.each([
  ['is announced as too large', altered({ sizeEstimate: 31_457_281 }), 'TOO_LARGE'],
  ['is too large', altered({ raw: 'A'.repeat(41_943_052) }), 'TOO_LARGE'],
  ['is empty', altered({ raw: '' }), 'GMAIL_API_RESPONSE'],
  ['is not in base64', altered({ raw: 'A*'.repeat(50) }), 'GMAIL_API_RESPONSE'],
  ['is another one', altered({ id: 'other' }), 'GMAIL_API_RESPONSE'],
  ['is no JSON', refused(200, '<html>'), 'GMAIL_API_RESPONSE'],
])('a raw letter that %s is refused', async (_, play, code) => {
  const { google, mail, account, ref } = await withLetter();
  google.next('GET /messages/{id}', play);
  await expect(mail.readMessage(account, ref)).rejects.toMatchObject({ code });
});

test('padding at the end of a letter is ignored, escaped or not', async () => {
  const { google, mail, account, ref, letter } = await withLetter(plainLetter({ text: 'раз!' }));
  const padded = Buffer.from(letter.source).toString('base64').replaceAll('+', '-').replaceAll('/', '_');
  // Makes sure that the sample really ends in padding. A source whose length is a multiple of 3
  // would have none, and the test would prove nothing.
  expect(padded).toMatch(/=$/);
  for (const raw of [padded, padded.replaceAll('=', '\\u003d')]) {
    google.next('GET /messages/{id}', async (answer) => {
      // `raw` is emptied here and filled in the finished JSON text below, because JSON.stringify
      // would escape the backslash of the escaped equals sign once more.
      const reply = { ...((await (await answer()).json()) as object), raw: '' };
      return new Response(JSON.stringify(reply).replace('"raw":""', `"raw": "${raw}"`));
    });
    expect(await mail.readMessage(account, { ...ref, markRead: false })).toMatchObject({ text: 'раз!\n' });
  }
});

test('a conversation is loaded with one request, without deleted letters', async () => {
  const { google, mailbox, mail, account, ref, letter } = await withLetter(
    plainLetter({ more: ['Message-ID: <one@example.org>'] }),
  );
  const answer = (labelIds: string[]) =>
    mailbox.receive({ source: plainLetter({ subject: 'Re: Привет' }), threadId: letter.threadId, labelIds });
  answer(['SENT']);
  answer(['TRASH', 'INBOX']);
  answer([]);
  const { messages, partial } = await mail.listThread(account, ref);
  // The letter in the trash is left out although it also has the INBOX label. The one without
  // labels counts as archived.
  expect(messages.map(({ folder }) => folder)).toEqual(['INBOX', 'Sent', 'Archive']);
  expect(partial).toBe(false);
  // The minimal request checks that the letter is still in its folder. The other one brings the
  // whole conversation, however many letters it has.
  expect(google.countRequests()).toEqual({ 'GET /messages/{id} minimal': 1, 'GET /threads/{id} full': 1 });

  // The conversation now has 1 + 3 + 99 = 103 letters, 102 without the deleted one. Since 101 are
  // returned, the result is partial, but it must still contain the letter from which it was
  // opened.
  mailbox.fill(Array.from({ length: 99 }, () => ({ source: plainLetter(), threadId: letter.threadId })));
  const long = await mail.listThread(account, ref);
  expect(long).toMatchObject({ partial: true });
  expect(long.messages).toHaveLength(101);
  expect(long.messages).toContainEqual(expect.objectContaining({ uid: ref.uid }));
});

test("a refused token is reported once, and the message gives Gmail's reason", async () => {
  const { google, mail, account, lent, refusedTokens } = await withLetter();
  google.next('GET /labels', refused(401));
  const failure = await mail.listFolders(account).catch((error: unknown) => error);
  expect(failure).toMatchObject({ code: 'GMAIL_API_AUTH' });
  // Noting the same failure twice must report one token, the last one lent.
  for (const _ of [1, 2]) await mail.noteAccessFailure(account, failure);
  expect(refusedTokens).toEqual([lent.at(-1)]);

  google.next('GET /labels', refusedFor('accessNotConfigured'));
  await expect(mail.listFolders(account)).rejects.toMatchObject({ code: 'GMAIL_API_DISABLED' });
  google.next('GET /labels', refused(403, 'Forbidden'));
  await expect(mail.listFolders(account)).rejects.toMatchObject({ code: 'GMAIL_API_FORBIDDEN' });
  // A redirect is not followed but counts as a network failure.
  google.next('GET /labels', refused(302, '', { Location: 'https://example.org/' }));
  await expect(mail.listFolders(account)).rejects.toMatchObject({ code: 'GMAIL_API_NETWORK' });
  // Only this one profile names another address. The second test of the connection gets the true
  // profile and succeeds, so a mismatch isn't remembered.
  google.next('GET /profile', altered({ emailAddress: 'boris@gmail.com' }));
  await expect(mail.testConnection(account)).rejects.toMatchObject({ code: 'GMAIL_API_ACCOUNT_MISMATCH' });
  expect(await mail.testConnection(account)).toEqual({ ok: true });
});
