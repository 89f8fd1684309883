/*
 * Checks that text becomes readable although its declared charset is missing or wrong, and that
 * correct declarations are kept. The first table tests each text twice, directly and as an encoded
 * word in a header. The second compares only the chosen encoding, mainly for multi-byte charsets,
 * and the last test damages a single character.
 */
import { expect, test } from 'vitest';
import { decodeWords } from './encoded-words.ts';
import { decoderFor } from './letter-charset.ts';

/** Encodes text as old programs do. */
function encoded(text: string, charset: string): Buffer {
  // `TextEncoder` writes only UTF-8, so the table of a one-byte charset is built by decoding each
  // byte, and the position of a letter is its byte. In windows-1251, `А` is found at 192. A letter
  // that the charset lacks would give -1, so the texts must fit their charsets.
  const decoder = new TextDecoder(charset);
  const all = Array.from({ length: 256 }, (_, byte) => decoder.decode(Uint8Array.of(byte)));
  return charset === 'utf-8'
    ? Buffer.from(text)
    : Buffer.from([...text].map((letter) => all.indexOf(letter)));
}

const LETTER = 'Здравствуйте, Анна! Отправляю счёт за декабрь, жду ответа.';

test.each([
  { text: LETTER, charset: 'windows-1251', announced: 'utf-8' },
  { text: LETTER, charset: 'windows-1251', announced: 'iso-8859-1' },
  { text: LETTER, charset: 'koi8-r', announced: 'windows-1251' },
  { text: LETTER, charset: 'utf-8', announced: 'koi8-r' },
  { text: LETTER, charset: 'ibm866', announced: 'us-ascii' },
  { text: 'ООО «РОМАШКА»', charset: 'windows-1251', announced: false },
  { text: 'СЧЕТ ЗА ФЕВРАЛЬ', charset: 'koi8-r', announced: 'utf-8' },
  { text: 'Grüße, café déjà payé', charset: 'windows-1252', announced: 'utf-8' },
  // Correct declarations are kept, also in other languages.
  { text: 'Київ', charset: 'koi8-u', announced: 'koi8-u' },
  { text: 'Grüße, café déjà payé', charset: 'windows-1252', announced: 'iso-8859-1' },
  { text: 'Zażółć gęślą jaźń', charset: 'windows-1250', announced: 'windows-1250' },
] as const)('"$text" in $charset, announced as $announced, is readable', ({ text, charset, announced }) => {
  const bytes = encoded(text, charset);
  // The first piece is plain ASCII, so the sample has to come from the second.
  expect(decoderFor([Buffer.from('<p>'), bytes], announced).decode(bytes)).toBe(text);
  // A charset name that starts with `unknown` counts as no declaration.
  const word = `=?${announced || 'unknown-8bit'}?B?${bytes.toString('base64')}?=`;
  expect(decodeWords(`Re: ${word}`)).toBe(`Re: ${text}`);
});

const CHINESE = 'c4fac8e9a3accfb5cdb3b7a2cbcdb5c4d3cabcfe';

// `TextDecoder` reports `gb2312` as `gbk` and `utf-16` as `utf-16le`. Plain `Hello, Anna` can't be
// UTF-16, which would put a zero byte beside each of these letters.
test.each([
  { bytes: Buffer.from(LETTER), announced: 'gb2312', encoding: 'utf-8' },
  { bytes: Buffer.from(LETTER), announced: 'iso-2022-jp', encoding: 'utf-8' },
  { bytes: Buffer.from('Hello, Anna'), announced: 'utf-16', encoding: 'utf-8' },
  { bytes: encoded(LETTER, 'windows-1251'), announced: 'iso-2022-jp', encoding: 'windows-1251' },
  { bytes: Buffer.from(CHINESE, 'hex'), announced: 'gb2312', encoding: 'gbk' },
  { bytes: Buffer.from('Счёт', 'utf16le'), announced: 'utf-16', encoding: 'utf-16le' },
])('text declared as $announced but written in $encoding is readable', ({ bytes, announced, encoding }) => {
  expect(decoderFor([bytes], announced).encoding).toBe(encoding);
});

test("a damaged character doesn't affect the rest of a UTF-8 text", () => {
  // The byte 0xd0 begins a character of two bytes, but a space follows. One damaged character
  // against 13 whole ones still counts as UTF-8.
  const bytes = Buffer.concat([Buffer.from('Счёт'), Buffer.from([0xd0]), Buffer.from(' за декабрь')]);
  expect(decoderFor([bytes], false).decode(bytes)).toBe('Счёт\ufffd за декабрь');
});
