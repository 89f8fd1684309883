/*
 * Checks that letters are sent to a simulated Gmail unchanged and at most once, and that each
 * failure gets the right code. Each test builds its letter with outgoing or from its result, sends
 * it with sendRawMessage, and then inspects what the simulated mailbox or the request counter
 * recorded.
 */
import { expect, test } from 'vitest';
import { openGmail } from '../../tests/google-services/gmail-computer.ts';
import { plainLetter } from '../../tests/google-services/gmail-sample-mail.ts';
import { refusedFor } from '../../tests/google-services/refusals.ts';
import { lost, refused } from '../../tests/stand-ins/plays.ts';
import { UnconfirmedDelivery } from '../mail/smtp/smtp-send-error.ts';

function outgoing({ subject = 'Re: Привет', size = 0, inReplyTo = '' } = {}) {
  const more = inReplyTo ? [`In-Reply-To: ${inReplyTo}`] : [];
  const letter = { from: 'anna@gmail.com', to: 'boris@example.org', subject, more };
  const raw = Buffer.from(plainLetter({ ...letter, text: 'а'.repeat(size) }));
  return { raw, messageId: '<new@gmail.com>', recipients: ['boris@example.org'], inReplyTo };
}

test('a letter of any size is sent complete, and Gmail keeps the copy', async () => {
  const { google, mailbox, mail, account } = openGmail();
  for (const size of [0, 1, 2, 500_000, 5_000_000]) {
    const letter = outgoing({ size });
    expect(await mail.sendRawMessage(account, letter)).toEqual({
      messageId: letter.messageId,
      accepted: letter.recipients,
      rejected: [],
      sentCopySaved: true,
    });
    expect(Buffer.from(google.sent.at(-1)?.source ?? '').equals(letter.raw)).toBe(true);
  }
  // One entry for each of the five sizes, with no label but SENT: sending leaves a single copy of
  // each letter.
  expect(mailbox.newestFirst().map(({ labelIds }) => labelIds)).toEqual(Array(5).fill(['SENT']));
});

test('an answer joins the conversation of the answered letter if there is exactly one', async () => {
  const { mailbox, mail, account } = openGmail();
  const question = { source: plainLetter({ more: ['Message-ID: <one@example.org>'] }) };
  const { threadId } = mailbox.receive(question);
  // A small and a large answer must both find the conversation. With the question, it then has
  // three letters.
  for (const size of [0, 2_500_000]) {
    await mail.sendRawMessage(account, outgoing({ inReplyTo: '<one@example.org>', size }));
  }
  expect(mailbox.thread(threadId)).toHaveLength(3);
});

/**
 * Without a connection the letter can't have left the computer, so this failure must not count as
 * an uncertain delivery.
 */
const offlineInBrowser = () =>
  Promise.reject(new TypeError('fetch failed', { cause: new Error('net::ERR_INTERNET_DISCONNECTED') }));

// The outcome is uncertain when Gmail may have accepted the letter: the answer is lost, unreadable
// or a server failure. A clear refusal gets its own code.
test.each([
  ['is lost', lost, 'GMAIL_API_SEND_UNCERTAIN'],
  ['is that Gmail has failed', refused(503), 'GMAIL_API_SEND_UNCERTAIN'],
  ['can not come, for want of a network', offlineInBrowser, 'GMAIL_API_NETWORK'],
  ['can not be read', refused(200, 'ok'), 'GMAIL_API_SEND_UNCERTAIN'],
  ['is that the letter is too large', refused(413), 'TOO_LARGE'],
  ['is a refusal', refused(400), 'GMAIL_API_INVALID'],
  ['names a limit', refusedFor('rateLimitExceeded', 429), 'GMAIL_API_RATE'],
])('when the answer to a sent letter %s, nothing is sent again', async (_, play, code) => {
  const { google, mail, account } = openGmail();
  google.next('POST /messages/send', play);
  // The failure is turned into a value so that its code and its class can both be checked. A
  // successful result would have no code and fail the test.
  const failure = await mail.sendRawMessage(account, outgoing()).catch((error: unknown) => error);
  expect(failure).toMatchObject({ code });
  // This error type makes the composer ask before it sends the letter again.
  expect(failure instanceof UnconfirmedDelivery).toBe(code === 'GMAIL_API_SEND_UNCERTAIN');
  expect(google.countRequests()).toEqual({ 'POST /messages/send': 1 });
});

test("a letter above Gmail's limits is not sent", async () => {
  const { google, mail, account } = openGmail();
  // One byte more than 30 MiB. The empty count below shows that the letter is refused before any
  // request.
  const letter = { ...outgoing(), raw: Buffer.alloc(31_457_281) };
  await expect(mail.sendRawMessage(account, letter)).rejects.toMatchObject({ code: 'TOO_LARGE' });
  expect(google.countRequests()).toEqual({});
});
