import { mkdtemp, open, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { longestPause } from '../../tests/longest-pause.ts';
import { archivedSummary, openTestArchive, putLetter, type TestArchive } from '../../tests/test-archive.ts';

const MESSAGES = 20_000;
/** Looking for pauses takes processor time itself, so it is done apart from the other measurements. */
const WATCHED = 2_000;
const LETTER = Buffer.from(`Subject: Letter\r\n\r\n${'Добрый день! '.repeat(160)}\r\n`);
const FOLDER = ['a', 'INBOX', '7'] as const;

type Measurement = { name: string; value: number; yardstick?: number };

/** The local archive of a folder with 20,000 messages. In milliseconds. */
export async function archiveStore(): Promise<Measurement[]> {
  await using test = await openTestArchive();
  const { archive } = test;
  const bare = await writeBareFiles(WATCHED);
  const storing = await duration(() => storeLetters(test, 1, MESSAGES - WATCHED));
  const storingPause = await longestPause(() => storeLetters(test, MESSAGES - WATCHED + 1, MESSAGES));

  const firstPage = () => archive.listPage(...FOLDER);
  const search = () =>
    archive.listPage(...FOLDER, { matches: ({ subject }) => subject.includes('нет такого') });
  await firstPage();
  const page = await duration(firstPage);
  const searching = await duration(search);
  const readingPause = await longestPause(async () => {
    await search();
    const { messages } = await firstPage();
    await archive.findThreadCounts('a', messages, [{ path: 'INBOX', uidValidity: '7' }]);
  });
  await archive.markScanSeen(...FOLDER, 'scan', [{ uid: 1 }]);
  const deletingPause = await longestPause(() => archive.pruneUnseen(...FOLDER, 'scan'));

  return [
    {
      name: 'one letter stored in the archive, beside a bare file that is flushed to the disk',
      value: storing / (MESSAGES - WATCHED),
      yardstick: bare / WATCHED,
    },
    { name: `first page of ${MESSAGES} archived messages`, value: page },
    { name: `search in ${MESSAGES} archived messages without a match`, value: searching },
    { name: 'longest pause while letters are archived', value: storingPause },
    { name: 'longest pause while archived messages are listed and searched', value: readingPause },
    { name: `longest pause while ${MESSAGES} archived messages are deleted`, value: deletingPause },
  ];
}

async function storeLetters({ archive }: TestArchive, first: number, last: number): Promise<void> {
  for (let uid = first; uid <= last; uid += 1) {
    const references = [`<${uid - (uid % 5)}@velmora.test>`, `<${uid - (uid % 7)}@velmora.test>`];
    await putLetter(archive, archivedSummary(uid, { references }), LETTER);
  }
}

async function writeBareFiles(count: number): Promise<number> {
  const directory = await mkdtemp(join(tmpdir(), 'velmora-files-'));
  try {
    return await duration(async () => {
      for (let index = 0; index < count; index += 1) {
        const file = await open(join(directory, String(index)), 'wx');
        await file.writeFile(LETTER);
        await file.sync();
        await file.close();
      }
    });
  } finally {
    await rm(directory, { recursive: true });
  }
}

async function duration(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
