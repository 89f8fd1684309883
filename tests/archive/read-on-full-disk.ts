import { appendFileSync } from 'node:fs';
import { text } from 'node:stream/consumers';
import { testMessage } from '../test-message.ts';
import { openTestArchive, putLetter } from './test-archive.ts';

/** Stores a letter, fills the disk of the temporary folder, reopens the archive and prints the letter. */
const letter = testMessage(1, { subject: 'Смета' });
const test = await openTestArchive({ measureSpace: async () => ({ bavail: 2 ** 30, bsize: 1 }) });
await putLetter(test.archive, letter);
await test.archive.close();
try {
  for (;;) appendFileSync(`${test.directory}/more`, Buffer.alloc(4096));
} catch {
  const archive = await test.reopen();
  const stored = await archive.openRaw(letter);
  console.log(stored && (await text(stored)));
  process.exit();
}
