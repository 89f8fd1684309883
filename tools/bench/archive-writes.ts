import { readFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { openTestArchive } from '../../tests/archive/test-archive.ts';
import { testMessage } from '../../tests/test-message.ts';
import type { Measurement } from './measurement.ts';

const MESSAGES = 50_000;
/** The download stores this many letters together. */
const TOGETHER = 24;
/** A letter of average size. */
const LETTER = Buffer.from(`Subject: Letter\r\n\r\n${'Добрый день! '.repeat(740)}\r\n`);
const MEGABYTE = 1_000_000;

/** Measures how much is written to the disk for an archived mailbox, compared with the size of its letters. */
export async function archiveWrites(): Promise<Measurement> {
  await using test = await openTestArchive();
  const { archive } = test;
  const before = await writtenBytes();
  for (let first = 1; first <= MESSAGES; first += TOGETHER) {
    const count = Math.min(TOGETHER, MESSAGES - first + 1);
    await archive.putAll(Array.from({ length: count }, (_, index) => letter(first + index)));
  }
  const listed = [letter(1).summary];
  const scopes = [{ path: 'INBOX', uidValidity: '7' }];
  const isLinked = async () => {
    const [count] = (await archive.findThreadCounts('a', listed, scopes)).values();
    return count?.partial === false;
  };
  while (!(await isLinked())) await delay(500);
  const yardstick = (MESSAGES * LETTER.length) / MEGABYTE;
  return {
    name: `written to the disk for ${MESSAGES} archived letters, beside their size`,
    value: (await writtenBytes()) / MEGABYTE - before / MEGABYTE,
    unit: 'MB',
    yardstick,
    goal: 2.8 * yardstick,
  };
}

function letter(uid: number) {
  const first = uid - (uid % 5);
  const references = Array.from({ length: Math.min(uid % 5, 2) }, (_, index) => messageId(first + index));
  const summary = { messageId: messageId(uid), references, preview: 'Добрый день! '.repeat(15) };
  return { summary: testMessage(uid, summary), content: LETTER };
}

const messageId = (uid: number) => `<${uid}.1735128000.mailer@letters.velmora.test>`;

/** Returns the bytes written by this process, in the system's count of whole blocks. */
async function writtenBytes(): Promise<number> {
  return Number(/^write_bytes: (\d+)$/m.exec(await readFile('/proc/self/io', 'utf8'))?.[1]);
}
