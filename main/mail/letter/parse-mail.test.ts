/*
 * Runs raw letters through `parseMail` and checks the text, HTML, header fields and attachments
 * that come out. The letters are sample files or are put together in the test, which gives control
 * over encodings, sizes and the pieces they arrive in. Some letters are read a second time with
 * `readArchivedText`, which uses another splitter and skips parts, yet must arrive at the same
 * text. Attachments are handed to a callback during parsing, so the tests collect them there and
 * compare afterwards. Tests with huge input also limit how long the process may be held up.
 */
import { createReadStream } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { simpleParser } from 'mailparser';
import { describe, expect, test } from 'vitest';
import { longestPause } from '../../../tests/longest-pause.ts';
import { testMessage } from '../../../tests/test-message.ts';
import { fieldText, readHeader } from './letter-header.ts';
import { parseMail, readArchivedText } from './parse-mail.ts';
import { readArchivedMessage } from './stored-letter.ts';

/**
 * The slash at the end matters: without it, `new URL(name, SAMPLES)` would replace `letters`
 * instead of looking inside it.
 */
const SAMPLES = new URL('../../../tests/letters/', import.meta.url);

/**
 * The content is read within the callback because the parser drops whatever is left once the
 * callback has finished.
 */
async function readSample(name: string) {
  const attachments: { filename: string | undefined; contentType: string; content: Buffer }[] = [];
  const letter = await parseMail(createReadStream(new URL(`${name}.eml`, SAMPLES)), async (attachment) => {
    const { filename, contentType } = attachment;
    attachments.push({ filename, contentType, content: await buffer(attachment.content) });
  });
  return { ...letter, attachments };
}

const CONTRACT = 'Добрый день! Договор во вложении.';
/**
 * Says less than `CONTRACT`, so a letter with both shows which version its text was taken from.
 */
const GREETING = '<p>Добрый <b>день</b>!</p>';

// Each row holds the sample's name, its trimmed text and its HTML. The HTML is undefined if the
// letter has only plain text.
test.each([
  ['koi8-r', CONTRACT, undefined],
  ['windows-1251', CONTRACT, `<p>${CONTRACT}\n</p>`],
  ['charset-missing', CONTRACT, undefined],
  ['charset-wrong', CONTRACT, undefined],
  ['alternative', CONTRACT, GREETING],
  ['alternative-empty-text', 'Добрый день!', GREETING],
  ['attachment-between-html', 'До и после', '<p>До</p><br>\n<p>и после</p>'],
  [
    'list-footer',
    'Новость дня\nОтписаться: <list@example.com>',
    '<p>Новость дня</p><br>\n<div>Отписаться: &lt;list@example.com&gt;</div>',
  ],
  ['flowed', 'Первая строка продолжается здесь.\n> цитата целиком', undefined],
  ['broken-headers', CONTRACT, undefined],
  ['cut-off', 'Начало письма', undefined],
  [
    'boundary-wrong',
    'Письмо не доставлено\n\nАдрес не найден',
    '<div>Письмо не доставлено</div><br>\n<p>Адрес не найден</p>',
  ],
  ['empty', '', undefined],
  ['unclosed', 'Новости\n\nВсё остальное', expect.stringContaining('<form')],
])('the letter "%s" is read completely', async (name, text, html) => {
  const letter = await readSample(name);
  expect(letter.text.trim()).toBe(text);
  expect(letter.html).toEqual(html);
  // Compared untrimmed, since the archive's search has to see exactly the text that is shown.
  expect(await readArchivedText(await readFile(new URL(`${name}.eml`, SAMPLES)))).toBe(letter.text);
});

// Types that lack a subtype, a semicolon or the part before the slash. If one were taken for a
// file, the callback would throw and the parsing would fail.
test.each(['text', 'text/plain charset=utf-8', 'html'])(
  'the text of a letter of the type "%s" is shown',
  async (type) => {
    const { text } = await parseMail(Buffer.from(`Content-Type: ${type}\r\n\r\n${CONTRACT}`), async () => {
      throw new Error('The text is no attachment.');
    });
    expect(text).toBe(CONTRACT);
  },
);

// In the first letter a line with a single space stands between two fields and must not end the
// header, while the last such line must. `Subject: 2` then belongs to the text. In the second
// letter the header of a part ends the same way.
test.each([
  {
    header: 'Subject: 1\r\n \r\nX-Mailer: a\r\n',
    body: `${CONTRACT}\r\nSubject: 2\r\n`,
    text: `${CONTRACT}\nSubject: 2`,
  },
  {
    header: 'Content-Type: multipart/mixed; boundary=b\r\n',
    body: `--b\r\n \r\n${CONTRACT}\r\n--b--`,
    text: CONTRACT,
  },
])(
  "a header that ends with a blank line containing spaces doesn't hide the text",
  async ({ header, body, text }) => {
    const letter = Buffer.from(`${header}\t \r\n${body}`);
    // One piece, pieces of 7 bytes and single bytes. With single bytes, every line break and every
    // blank line is spread over several pieces.
    for (const size of [letter.length, 7, 1]) {
      const pieces = Array.from({ length: Math.ceil(letter.length / size) }, (_, index) =>
        letter.subarray(index * size, (index + 1) * size),
      );
      expect((await parseMail(Readable.from(pieces))).text.trim()).toBe(text);
    }
  },
);

describe('text with a wrongly declared encoding', () => {
  // Base64 in lines of 76 characters, as mail programs write it.
  const wrapped = (text: string | Buffer) => Buffer.from(text).toString('base64').replace(/.{76}/g, '$&\r\n');
  // 689 bytes in UTF-8, which make 920 characters of base64: twelve full lines and one of 8
  // characters.
  const news = 'Новость дня. '.repeat(30).trim();
  const footer = '_______________\r\nClub mailing list\r\nОтписаться: <list@example.com>';
  const read = (type: string, encoding: string, body: string) =>
    parseMail(
      Buffer.from(`Content-Type: ${type}\r\nContent-Transfer-Encoding: ${encoding}\r\n\r\n${body}\r\n`),
    );
  const lines = (text: string) => text.replaceAll('\r\n', '\n');

  // The bodies were never encoded, so decoding them as declared would destroy them. Apart from its
  // space, `Hello world` consists of valid base64 characters, so the characters alone don't give
  // it away.
  test.each([
    ['written text', 'base64', 'Добрый день!\r\n\r\nAnna'],
    ['English words', 'base64', 'Hello world'],
    ['written text', 'quoted-printable', 'Добрый день!\r\n\r\nAnna'],
  ])('%s declared as %s is shown unchanged', async (_, encoding, body) => {
    expect((await read('text/plain; charset=utf-8', encoding, body)).text.trim()).toBe(lines(body));
  });

  // The second body has an exclamation mark and a space around its line breaks, which are no
  // base64 characters and must not be mistaken for the start of the footer. The third is cut after
  // 72 characters, that is 24 encoded bytes, so no `=XX` is torn apart.
  test.each([
    ['base64', wrapped(news)],
    ['base64', wrapped(news).replaceAll('\r\n', '!\r\n ')],
    [
      'quoted-printable',
      Buffer.from(news).toString('hex').replace(/../g, '=$&').replace(/.{72}/g, '$&=\r\n'),
    ],
  ])('a plain footer after %s is readable', async (encoding, body) => {
    const { text } = await read('text/plain; charset=utf-8', encoding, `${body}\r\n${footer}`);
    expect(text.trim()).toBe(`${news}\n${lines(footer)}`);
  });

  test('a plain footer after HTML keeps its lines and its own charset', async () => {
    // The HTML has one byte per Cyrillic letter, but the footer is added in UTF-8 under the same
    // header. Decoding both with the declared charset would garble the footer.
    const html = Buffer.from('3c703ecdeee2eef1f2fc3c2f703e', 'hex');
    const letter = await read('text/html; charset=windows-1251', 'base64', `${wrapped(html)}\r\n${footer}`);
    // The footer becomes a block of its own after the HTML, with `<br>` for its line breaks and
    // its angle brackets escaped.
    expect(letter.html).toMatch(
      /^<p>Новость<\/p><br>\n<div>_+<br>.*<br>Отписаться: &lt;list@example.com&gt;/,
    );
    expect(letter.text.trim()).toBe(`Новость\n${lines(footer)}`);
  });

  // In a text, the dashes could be the start of a plain footer. In a file they are skipped, so
  // `JVBE` and `Ri0x` together give `%PDF-1`.
  test('an attachment is decoded as declared', async () => {
    let content: Buffer | undefined;
    const head = 'Content-Type: application/pdf\r\nContent-Transfer-Encoding: base64';
    await parseMail(Buffer.from(`${head}\r\n\r\nJVBE\r\n--- Ri0x`), async (file) => {
      content = await buffer(file.content);
    });
    expect(String(content)).toBe('%PDF-1');
  });
});

test('a letter forwarded inside another is shown with its sender and subject', async () => {
  const { text } = await readSample('forwarded-inline');
  // The date is left open because its hour depends on the time zone of the process. The `.+` after
  // the subject stands for the line with the recipient.
  expect(text).toMatch(
    /^Смотрите ниже\n\nОт: boris@example\.com\nДата: .+\nТема: Смета\n.+\n\nСмета готова$/,
  );
});

test('the letters of a digest are shown with their attachments', async () => {
  const encoded = (text: string) => Buffer.from(text).toString('base64');
  const letter = (subject: string, ...rest: string[]) =>
    ['From: boris@example.com', `Subject: =?utf-8?B?${encoded(subject)}?=`, ...rest].join('\r\n');
  const file = 'Content-Type: application/pdf; name=a.pdf\r\n\r\n%PDF\r\n';
  // In a digest, a part without a type is a letter by default, which is why the first two parts
  // start with an empty header. The last one declares `text/plain` and gets no sender or subject
  // above it.
  const source = [
    'Content-Type: multipart/digest; boundary=d\r\n',
    `--d\r\n\r\n${letter('Смета', 'Content-Transfer-Encoding: base64', '', encoded(CONTRACT))}`,
    `--d\r\n\r\n${letter('План', 'Content-Type: multipart/mixed; boundary=m', '', `--m\r\n${file}--m--`)}`,
    '--d\r\nContent-Type: text/plain\r\n\r\nКонец',
    '--d--',
  ].join('\r\n');
  const files: (string | undefined)[] = [];
  const { text } = await parseMail(Buffer.from(source), async ({ filename }) => void files.push(filename));
  // The inner letters have no date and no recipient, so those lines are missing instead of being
  // shown empty.
  expect(text.split('\n').filter(Boolean)).toEqual([
    'От: boris@example.com',
    'Тема: Смета',
    CONTRACT,
    'От: boris@example.com',
    'Тема: План',
    'Конец',
  ]);
  expect(files).toEqual(['a.pdf']);
  expect(await readArchivedText(Buffer.from(source))).toBe(text);
});

test('reply headers are found in a broken header', async () => {
  const { replyTo, inReplyTo, references } = await readSample('broken-headers');
  // The comma in `Ivan, Jr.` belongs to the name and must not split the entry into two addresses.
  expect(replyTo).toEqual([
    { name: 'Клуб', address: 'club@example.com' },
    { name: 'Ivan, Jr.', address: 'ivan@example.com' },
  ]);
  expect({ inReplyTo, references }).toEqual({
    inReplyTo: '<2@example.com>',
    references: ['<1@example.com>', '<2@example.com>'],
  });
});

test('attachments in formats of old programs can be read and saved', async () => {
  const source = createReadStream(new URL('old-programs.eml', SAMPLES));
  const { text, attachments } = await readArchivedMessage(testMessage(1), source);
  expect(text).toBe('Смета и заметки.\nКупить краску.');
  // The 159 bytes are those of the content checked below: 9 for `%PDF-1.4 ` and five times 30 for
  // the Cyrillic phrase with its spaces and full stop.
  expect(attachments.map(({ filename, size }) => [filename, size])).toEqual([
    ['estimate.pdf', 159],
    ['notes.txt', 26],
    ['attachment.eml', 21],
  ]);
  const [estimate] = (await readSample('old-programs')).attachments;
  expect(String(estimate?.content)).toBe(`%PDF-1.4 ${'Смета на ремонт. '.repeat(5)}`);
  const header = readHeader(await readFile(new URL('old-programs.eml', SAMPLES)));
  expect(fieldText(header, 'subject')).toBe('見積もりと図面です');
});

test('every sample letter has the attachments that another parser finds, in the same order', async () => {
  const names = (await readdir(SAMPLES)).filter(
    (name) => name.endsWith('.eml') && name !== 'old-programs.eml',
  );
  let found = 0;
  for (const name of names) {
    const { attachments } = await readSample(name.slice(0, -4));
    const expected = await simpleParser(await readFile(new URL(name, SAMPLES)));
    const described = expected.attachments.map(({ filename, contentType, content }) => ({
      filename,
      contentType,
      content,
    }));
    expect(attachments, name).toEqual(described);
    found += attachments.length;
  }
  // Without this, the test would also pass if the folder were empty or neither parser found
  // anything.
  expect(found).toBeGreaterThan(10);
});

// The second name is windows-1251 under a label that says UTF-8, so its header is pure ASCII and
// the mistake shows only after decoding.
test.each([
  { written: 'plain', before: '"', after: '"', encoding: 'latin1' },
  { written: 'announced as UTF-8', before: '"=?utf-8?B?', after: '?="', encoding: 'base64' },
] as const)('a windows-1251 file name, $written, is readable', async ({ before, after, encoding }) => {
  const name = Buffer.from('c7e0eae0e72ee7e0e3f0f3e7eae02e706466', 'hex').toString(encoding);
  const header = `Content-Type: application/octet-stream; name=${before}${name}${after}`;
  let file: unknown;
  // `latin1` turns each character back into the one byte it came from. UTF-8 would write two bytes
  // for each of the Cyrillic letters.
  await parseMail(Buffer.from(`${header}\r\n\r\n%PDF`, 'latin1'), async ({ filename, contentType }) => {
    file = { filename, contentType };
  });
  expect(file).toEqual({ filename: 'Заказ.загрузка.pdf', contentType: 'application/pdf' });
});

test('text after an attachment is found, however the letter is split during the transfer', async () => {
  const part = (head: string, body: string) => `--b\r\n${head}\r\n\r\n${body}\r\n`;
  const text = (content: string) => part('Content-Type: text/plain', content);
  const file = part('Content-Type: application/pdf', `${'JVBERi0xLjcK'.repeat(6)}\r\n`.repeat(20));
  const letter = `Content-Type: multipart/mixed; boundary=b\r\n\r\n${text('До')}${file}${text('После')}--b--`;
  const bytes = Buffer.from(letter);
  // The file has about 1,480 bytes and always spans several pieces. Changing the size by one byte
  // at a time moves the cuts through boundaries, headers and line breaks.
  for (let size = 100; size < 500; size += 1) {
    const pieces = Array.from({ length: Math.ceil(bytes.length / size) }, (_, index) =>
      bytes.subarray(index * size, (index + 1) * size),
    );
    expect(await readArchivedText(Readable.from(pieces, { objectMode: false }))).toBe('До\nПосле');
  }
});

test('an interrupted letter is reported as failed, also while its attachment is read', async () => {
  // Holds the failure back until the attachment is being read. Otherwise the source could break
  // off before the callback was called.
  const begun = Promise.withResolvers<void>();
  let reading: Promise<Buffer> | undefined;
  async function* breakingOff() {
    yield Buffer.from(`Content-Type: application/pdf\r\n\r\n${'%PDF\r\n'.repeat(20_000)}`);
    await begun.promise;
    throw new Error('connection lost');
  }
  const parsing = parseMail(Readable.from(breakingOff()), async ({ content }) => {
    reading = buffer(content);
    begun.resolve();
    await reading;
  });
  await expect(parsing).rejects.toThrow('connection lost');
  // The reader has to fail as well, or it would wait forever for the end of the content.
  await expect(reading).rejects.toThrow();
});

test('the letter is read on even if an attachment is not read to its end', async () => {
  const part = `--b\r\nContent-Type: image/png\r\n\r\n${'x'.repeat(200_000)}\r\n`;
  const source = Readable.from([`Content-Type: multipart/mixed; boundary=b\r\n\r\n${part}${part}`], {
    objectMode: false,
  });
  const seen: number[] = [];
  await parseMail(source, async ({ index, content }) => {
    seen.push(index);
    // Leaving the loop destroys the stream after its first piece. The second attachment isn't read
    // at all, and neither may hold up the rest of the letter.
    if (index === 0) for await (const _chunk of content) return;
  });
  expect(seen).toEqual([0, 1]);
});

test("a file name of 4 MB doesn't block the process, and the following headers are read", async () => {
  // 25 characters, 160,000 times, so 4,000,000 in all, which is below the parser's limit of 8 MiB
  // for a header.
  const name = '=?utf-8?B?0KHRh9GR0YIu?= '.repeat(160_000);
  const head = `Content-Disposition: attachment;\r\n filename="${name}"\r\nSubject: x\r\nFrom: anna@velmora.test`;
  const names: (string | undefined)[] = [];
  const longest = await longestPause(async () => {
    const source = Readable.from([Buffer.from(`${head}\r\n\r\nТекст`)]);
    const { from } = await parseMail(source, async ({ filename }) => void names.push(filename));
    expect(from.address).toBe('anna@velmora.test');
  });
  expect(names).toEqual([expect.stringMatching(/^Счёт\.Счёт\./)]);
  // Measured: about 150 ms. Read in one step it takes more than two seconds.
  expect(longest).toBeLessThan(1_000);
});

test('a letter with an endless multipart type is readable', async () => {
  // A subtype of 200,000 letters that no program knows. The part must still be divided at its
  // boundary.
  const type = `multipart/${'mixed'.repeat(40_000)}; boundary=b`;
  const source = `Content-Type: ${type}\r\n\r\n--b\r\nContent-Type: text/plain\r\n\r\nHello\r\n--b--\r\n`;
  expect((await parseMail(Buffer.from(source))).text.trim()).toBe('Hello');
});

test("a long plain text next to HTML doesn't block the process", async () => {
  const parts = ['text/html\r\n\r\n<p>1</p>', `text/plain\r\n\r\n${'>'.repeat(3_000_000)}`];
  const source = `Content-Type: multipart/mixed; boundary=b\r\n\r\n${parts.map((part) => `--b\r\nContent-Type: ${part}\r\n`).join('')}--b--`;
  let html: string | undefined;
  const longest = await longestPause(async () => {
    html = (await parseMail(Buffer.from(source))).html;
  });
  // Next to HTML, the plain text is converted too: each of the 3,000,000 characters becomes the
  // four of `&gt;`.
  expect(html?.length).toBeGreaterThan(12_000_000);
  // Measured: about 200 ms. Converted in one step it takes more than two seconds.
  expect(longest).toBeLessThan(1_000);
});

test('a text of 30 MB is cut without blocking the process', async () => {
  const line = Buffer.from('Строка журнала, каких много.\r\n'.repeat(1_000));
  // The same 53,000 bytes 600 times, 31.8 million in all, without holding them in memory more than
  // once.
  const lines = Array<Buffer>(600).fill(line);
  let length = 0;
  const longest = await longestPause(async () => {
    const source = Readable.from([Buffer.from('Content-Type: text/plain; charset=utf-8\r\n\r\n'), ...lines]);
    length = (await parseMail(source)).text.length;
  });
  // The limit of 4,000,000 bytes alone would leave more than 2.1 million characters of this text,
  // so this also relies on a later cut by characters.
  expect(length).toBeLessThanOrEqual(2_000_000);
  // Measured: about 20 ms. Read in one step it takes more than a second.
  expect(longest).toBeLessThan(500);
});

test('nested parts are read up to a sensible depth', async () => {
  // Each part opens the next one and none is closed. The text lies in the innermost part, at a
  // depth equal to the number of multiparts.
  const nested = (depth: number) => {
    const parts = Array.from({ length: depth }, (_, at) => {
      return `Content-Type: multipart/mixed; boundary=b${at}\r\n\r\n--b${at}\r\n`;
    });
    return parseMail(Buffer.from(`MIME-Version: 1.0\r\n${parts.join('')}\r\nГлубоко`));
  };
  expect((await nested(50)).text).toBe('Глубоко');
  // Ten thousand nested parts took a gigabyte of memory.
  await expect(nested(10_000)).rejects.toThrow('слишком много частей');
});
