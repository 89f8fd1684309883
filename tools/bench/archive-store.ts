import { mkdtemp, open, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { searchFolder } from '../../main/archive/view/local-search.ts';
import { openTestArchive } from '../../tests/archive/test-archive.ts';
import { longestPause } from '../../tests/longest-pause.ts';
import { testMessage } from '../../tests/test-message.ts';
import { duration } from './duration.ts';
import type { Measurement } from './measurement.ts';

const MESSAGES = 20_000;
/** Watching for pauses takes processor time itself, so these letters are apart from the other measurements. */
const WATCHED = 2_000;
const TIMED = 2_000;
/** The download stores this many letters together. */
const TOGETHER = 24;
/** The number of bare files written at the same time. */
const AT_ONCE = 16;
const LETTER = Buffer.from(`Subject: Letter\r\n\r\n${'Добрый день! '.repeat(160)}\r\n`);
const FOLDER = ['a', 'INBOX', '7'] as const;

/** Measures the local archive of a folder with 20,000 messages. */
export async function archiveStore(): Promise<Measurement[]> {
  await using test = await openTestArchive();
  const { archive } = test;
  const letter = (uid: number) => {
    const references = [`<${uid - (uid % 5)}@velmora.test>`, `<${uid - (uid % 7)}@velmora.test>`];
    return { summary: testMessage(uid, { references }), content: LETTER };
  };
  const store = async (first: number, last: number) => {
    for (let uid = first; uid <= last; uid += TOGETHER) {
      const count = Math.min(TOGETHER, last - uid + 1);
      await archive.putAll(Array.from({ length: count }, (_, index) => letter(uid + index)));
    }
  };
  const bare = await writeBareFiles();
  const storing = await duration(() => store(1, TIMED));
  await store(TIMED + 1, MESSAGES - WATCHED);
  const storingPause = await longestPause(() => store(MESSAGES - WATCHED + 1, MESSAGES));

  const firstPage = () => archive.listPage(...FOLDER);
  const search = () =>
    archive.listPage(...FOLDER, { matches: ({ subject }) => subject.includes('нет такого') });
  await firstPage();
  const page = await duration(firstPage);
  const searching = await duration(search);
  const query = 'нет такого';
  const searchingTexts = await duration(() =>
    searchFolder(
      (place) => archive.listPage(...FOLDER, place),
      {},
      { query },
      async (summaries) => (await archive.searchTexts(summaries, query)).map((snippet) => snippet ?? ''),
    ),
  );
  const readingPause = await longestPause(async () => {
    await search();
    const { messages } = await firstPage();
    await archive.findThreadCounts('a', messages, [{ path: 'INBOX', uidValidity: '7' }]);
  });
  await archive.markScanSeen(...FOLDER, 'scan', [{ uid: 1 }]);
  const deletingPause = await longestPause(() => archive.pruneUnseen(...FOLDER, 'scan'));

  return [
    { name: `${TIMED} letters archived, beside bare files`, value: storing, yardstick: bare },
    { name: `first page of ${MESSAGES} archived messages`, value: page },
    { name: `search in ${MESSAGES} archived messages without a match`, value: searching },
    { name: `first search in the texts of ${MESSAGES} archived messages`, value: searchingTexts, goal: 1500 },
    { name: 'longest pause while letters are archived', value: storingPause, goal: 50 },
    { name: 'longest pause while archived messages are listed and searched', value: readingPause, goal: 50 },
    { name: `longest pause while ${MESSAGES} archived messages are deleted`, value: deletingPause, goal: 50 },
  ];
}

/** Writes the same letters into plain files, which are flushed to the disk too. */
async function writeBareFiles(): Promise<number> {
  const directory = await mkdtemp(join(tmpdir(), 'velmora-files-'));
  const write = async (uid: number) => {
    await using file = await open(join(directory, String(uid)), 'wx');
    await file.writeFile(LETTER);
    await file.sync();
  };
  try {
    return await duration(() => forEachUid(1, TIMED, write));
  } finally {
    await rm(directory, { recursive: true });
  }
}

async function forEachUid(first: number, last: number, work: (uid: number) => Promise<unknown>) {
  let next = first;
  const worker = async () => {
    while (next <= last) await work(next++);
  };
  await Promise.all(Array.from({ length: AT_ONCE }, worker));
}
