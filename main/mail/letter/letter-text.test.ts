/*
 * Decodes mixed-length Cyrillic lines and checks that nothing is lost where chunks or slices meet.
 */
import { expect, test } from 'vitest';
import { decodeText } from './letter-text.ts';

test.each<string | false>(['utf-8', false, 'utf-16le'])(
  'a long text in %s is decoded completely, even if it arrives in two parts',
  async (charset) => {
    const lines = Array.from({ length: 9_000 }, (_, index) => `Строка ${'ж'.repeat(index % 7)}${index}`);
    const text = lines.join('\r\n');
    const bytes = Buffer.from(text, charset === 'utf-16le' ? 'utf16le' : 'utf8');
    // The odd cut splits a two-byte UTF-16 unit, so the decoder must carry one byte over into the
    // second chunk.
    const cut = 50_001;
    const chunks = [bytes.subarray(0, cut), bytes.subarray(cut)];
    expect(await decodeText(chunks, charset)).toBe(lines.join('\n'));
  },
);

test('a single carriage return at the end of a text is kept', async () => {
  expect(await decodeText([Buffer.from('a\r\nb\r')], 'utf-8')).toBe('a\nb\r');
});
