import words from 'emojibase-data/ru/data.json' with { type: 'json' };
import { searchFolder } from '../../main/archive/view/local-search.ts';
import { openTestArchive, type TestArchive } from '../../tests/archive/test-archive.ts';
import { testMessage } from '../../tests/test-message.ts';
import { duration } from './duration.ts';
import type { Measurement } from './measurement.ts';
import { median } from './median.ts';

const SIZES = [
  { messages: 20_000, first: 500, next: 200, short: 500 },
  { messages: 60_000, first: 2_000, next: 600, short: 1_500 },
];
const TOGETHER = 24;
const WORDS_OF_LETTER = 300;
/** Words that users might search for. No letter contains them. */
const RARE = ['аннигиляция', 'экскаваторщик', 'сбербанковский', 'фотонный', 'Козлодоев', 'протуберанец'];
/** No letter contains this either, but the index can rule out far fewer letters for so short a text. */
const SHORT = 'ъъ';
const vocabulary = [
  ...new Set(words.flatMap(({ label, tags = [] }) => [label, ...tags].join(' ').toLowerCase().split(' '))),
];

/** Searches for rare words in a mailbox whose letters use a realistic vocabulary. */
export async function archiveSearch(): Promise<Measurement[]> {
  await using test = await openTestArchive();
  const measurements: Measurement[] = [];
  let stored = 0;
  for (const { messages, first, next, short } of SIZES) {
    for (; stored < messages; stored += TOGETHER) {
      const letters = Array.from({ length: TOGETHER }, (_, index) => letter(stored + index + 1));
      await test.archive.putAll(letters);
    }
    // As after a start of the program, no text is in memory.
    await test.reopen();
    const [ofFirst = 0, ...ofNext] = await times(test, RARE);
    const [ofShort = 0] = await times(test, [SHORT]);
    const name = `rare word in ${messages} stored letters`;
    measurements.push(
      { name: `${name}: first search`, value: ofFirst, goal: first },
      { name: `${name}: next search`, value: median(ofNext), goal: next },
      { name: `two rare letters in ${messages} stored letters`, value: ofShort, goal: short },
    );
  }
  return measurements;
}

async function times({ archive }: TestArchive, queries: readonly string[]): Promise<number[]> {
  const all: number[] = [];
  for (const query of queries) {
    const search = () =>
      searchFolder(
        (place) => archive.listPage('a', 'INBOX', '7', place),
        {},
        { query },
        async (summaries) => (await archive.searchTexts(summaries, query)).map((snippet) => snippet ?? ''),
      );
    all.push(await duration(search));
  }
  return all;
}

function letter(uid: number) {
  let state = uid;
  const word = () => {
    state = (Math.imul(state, 1103515245) + 12345) >>> 0;
    // As in any language, few words are frequent and most are rare.
    return vocabulary[Math.floor(vocabulary.length * (state / 2 ** 32) ** 3)];
  };
  const text = Array.from({ length: WORDS_OF_LETTER }, word).join(' ');
  return {
    summary: testMessage(uid, { preview: text.slice(0, 240) }),
    content: Buffer.from(`Content-Type: text/plain; charset=utf-8\r\n\r\n${text}\r\n`),
  };
}
