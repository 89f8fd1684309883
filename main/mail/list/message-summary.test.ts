/*
 * Checks against a real Dovecot server how irregular letters look in a listing: unencoded headers,
 * malformed senders, implausible dates and huge structures. Each case goes through the list
 * helper, which stores the odd letter between two ordinary ones, so a letter that spoils its
 * neighbours' entries fails too. The server and its user are shared by all tests, so each case
 * needs a folder of its own.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Dovecot, startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { createMailService } from '../service/mail-service.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const mail = createMailService();
let server: Dovecot;
beforeAll(async () => {
  server = await startDovecot({ users: [user] });
});
afterAll(() => server.close());

const list = async (folder: string, source: string | Uint8Array, receivedAt = new Date()) => {
  const ordinary = { source: 'From: boris@velmora.test\r\nSubject: Как дела?\r\n\r\nТекст' };
  await server.addMessages(user.email, folder, [ordinary, { source, receivedAt }, ordinary]);
  const { messages } = await mail.listMessages(testAccount(user, server), { folder });
  // Exactly three letters must come back, with the odd one in the middle. A folder that an earlier
  // case had used would return more and fail here.
  expect(messages.map(({ subject }) => subject)).toEqual(['Как дела?', expect.anything(), 'Как дела?']);
  const [, odd] = messages;
  if (!odd) throw new Error('The odd letter is missing.');
  return odd;
};

/** Text without a declared charset, as old programs send it. */
function oldBytes(text: string, charset: string): Uint8Array {
  const decoder = new TextDecoder(charset);
  // TextDecoder has no counterpart that writes these charsets, so each of the 256 bytes is decoded
  // alone and a letter's index is its byte. 'П' is 207 in windows-1251 and 240 in koi8-r. This
  // works only for charsets with one byte per letter.
  const all = Array.from({ length: 256 }, (_, byte) => decoder.decode(Uint8Array.of(byte)));
  return Uint8Array.from(text, (letter) => all.indexOf(letter));
}

test.each(['windows-1251', 'koi8-r'])('a header that is plain %s is readable', async (charset) => {
  // No Content-Type names a charset, so the same letters must come out right from two different
  // sets of bytes.
  const source = 'From: Иван Петров <ivan@velmora.test>\r\nSubject: Счет за февраль\r\n\r\nТекст';
  expect(await list(charset, oldBytes(source, charset))).toMatchObject({
    from: { name: 'Иван Петров', address: 'ivan@velmora.test' },
    subject: 'Счет за февраль',
    preview: 'Текст',
  });
});

test.each([
  {
    written: 'ООО Ромашка, г. Москва <info@velmora.test>',
    name: 'ООО Ромашка, г. Москва',
    address: 'info@velmora.test',
  },
  { written: 'Сбербанк, <eve@evil.test>', name: 'Сбербанк', address: 'eve@evil.test' },
  { written: 'help@bank.test <eve@evil.test>', name: 'help@bank.test', address: 'eve@evil.test' },
  { written: '<>, <eve@evil.test>', name: '', address: 'eve@evil.test' },
  { written: 'Иван <ivan@velmora.test', name: 'Иван', address: 'ivan@velmora.test' },
  { written: 'Иван (кадры <ivan@velmora.test>', name: 'Иван кадры', address: 'ivan@velmora.test' },
  { written: 'Иван Петров" <ivan@velmora.test>', name: 'Иван Петров', address: 'ivan@velmora.test' },
  { written: '<mailto:ivan@velmora.test>', name: '', address: 'ivan@velmora.test' },
  { written: 'Иванов', name: 'Иванов', address: '' },
  { written: 'Банк \u202e<tset.live@bank.test>', name: 'Банк', address: 'tset.live@bank.test' },
  { written: 'Анна <anna@\u202etset.live>', name: 'Анна', address: '' },
  { written: '<>', name: '', address: '' },
])(
  'the sender "$written" is shown as written, never in reversed direction',
  async ({ written, name, address }) => {
    // Replacing everything but ASCII letters, digits and underscores gives a folder name without
    // separators or control characters that still differs from case to case.
    const { from } = await list(
      `From ${written.replaceAll(/\W/g, '-')}`,
      `From: ${written}\r\nSubject: 1\r\n\r\n`,
    );
    expect(from).toEqual({ name, address });
  },
);

// 1970 lies before the earliest accepted time, the start of 1981, and 2091 is more than a day
// after the arrival. A date can thus be readable and still be rejected.
test.each([
  'Mon, 05 Feb 2024 10.00.00 +0300',
  'Пн, 05 фев 2024 10:00:00 +0300',
  '05.02.2024 10:00',
  'Thu, 01 Jan 1970 00:00:00 +0000',
  'Mon, 05 Feb 2091 10:00:00 +0300',
  'Mon, 05 Feb 124 10:00:00 +0300',
])('a letter dated "%s" is listed with its arrival time', async (date) => {
  // One second later than 10:00:00 +0300, which is 07:00:00 UTC. If the time from the header were
  // used after all, the comparison would notice it.
  const arrival = new Date('2024-02-05T07:00:01Z');
  const odd = await list(
    `Dated ${date.replaceAll(/\W/g, '-')}`,
    `From: a@b.test\r\nSubject: 1\r\nDate: ${date}\r\n\r\n`,
    arrival,
  );
  expect(odd.date).toBe(arrival.toISOString());
});

test('a letter with an endless structure or header is listed with the readable part', async () => {
  // The 5,000 names alone come to about 1.5 million characters, which the server may repeat when
  // it describes the structure.
  const part = `--b\r\nContent-Type: text/plain; name="${'x'.repeat(300)}.txt"\r\n\r\n1\r\n`;
  const parts = `Content-Type: multipart/mixed; boundary=b\r\n\r\n${part.repeat(5_000)}--b--`;
  const manyParts = await list('Parts', `From: a@b.test\r\nSubject: 5000 частей\r\n${parts}`);
  // The parts have no disposition. Their name parameter alone makes them attachments.
  expect(manyParts).toMatchObject({ subject: '5000 частей', hasAttachments: true });

  // About 36,000 characters of recipients fit into the 64 KB of header that a listing requests, so
  // the subject after them is still read. They far exceed the 4,096 characters of recipients that
  // a summary keeps.
  const people = Array.from({ length: 1_500 }, (_, index) => `user${index}@velmora.test`).join(',\r\n ');
  const manyPeople = await list('People', `From: a@b.test\r\nTo: ${people}\r\nSubject: Всем\r\n\r\n`);
  expect(manyPeople).toMatchObject({ subject: 'Всем', from: { address: 'a@b.test' } });
  expect(manyPeople.to[0]?.address).toBe('user0@velmora.test');
  // Listing fifty such letters must not take seconds.
  expect(manyPeople.to.length).toBeLessThan(500);

  const open = ({ folder, uid }: typeof manyParts) =>
    mail.readMessage(testAccount(user, server), { folder, uid });
  // The cuts apply to the listing only: the opened letters show the text of the parts and over a
  // thousand recipients.
  expect((await open(manyParts)).text).toMatch(/^1\n1\n/);
  expect((await open(manyPeople)).to.length).toBeGreaterThan(1_000);
});
