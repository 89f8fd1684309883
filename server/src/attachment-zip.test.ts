/*
 * Packs small attachments in memory and has the `unzip` program unpack them, so names and contents
 * are judged by a reader that shares no code with the writer. The later tests feed
 * `readAttachmentZip` made-up answers in place of a mail server and look at the batches it asks
 * for and the answers it refuses.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { createAttachmentZip, readAttachmentZip, validateAttachmentZipIndices } from './attachment-zip.ts';

const MIB = 1024 * 1024;

/** The file names and contents that `unzip` finds in the archive. */
async function unzip(archive: Buffer): Promise<Record<string, string>> {
  const folder = await mkdtemp(join(tmpdir(), 'velmora-zip-'));
  try {
    const file = join(folder, 'archive.zip');
    await writeFile(file, archive);
    // A non-zero exit code rejects here, so an archive that `unzip` complains about fails the
    // test. The UTF-8 locale lets it write the Cyrillic and Chinese names unchanged.
    await promisify(execFile)('unzip', ['-q', file, '-d', join(folder, 'out')], {
      env: { ...process.env, LC_ALL: 'C.UTF-8' },
    });
    // Reading is recursive, so a name that made a folder would show up too, and reading that
    // folder as a file would fail.
    const names = await readdir(join(folder, 'out'), { recursive: true });
    const contents = names.map(async (name) => [name, await readFile(join(folder, 'out', name), 'utf8')]);
    return Object.fromEntries(await Promise.all(contents));
  } finally {
    await rm(folder, { recursive: true });
  }
}

// In the second case `REPORT.PDF` skips number 2, because the third file already has that name. In
// the last one `.docx` leaves 235 of 240 bytes, enough for 117 letters of two bytes.
test.each([
  [
    ['Счёт за июль.pdf', '请求.txt', '🌱.png'],
    ['Счёт за июль.pdf', '请求.txt', '🌱.png'],
  ],
  [
    ['report.pdf', 'REPORT.PDF', 'report (2).pdf'],
    ['report.pdf', 'REPORT (3).PDF', 'report (2).pdf'],
  ],
  [
    ['scan.jpg', 'scan.jpg', 'scan.jpg'],
    ['scan.jpg', 'scan (2).jpg', 'scan (3).jpg'],
  ],
  [
    ['C:\\temp\\..\\x/y.txt', '../../etc/passwd', '/', '...'],
    ['y.txt', 'passwd', 'Вложение', 'Вложение (2)'],
  ],
  [
    ['a<b>.txt', 'notes. . .', 'gpj\u202e.exe', 'a\nb\0.txt'],
    ['a_b_.txt', 'notes', 'gpj.exe', 'a_b_ (2).txt'],
  ],
  [
    ['con.txt', 'Com1', 'LPT¹.log', 'nul .txt', 'console.txt'],
    ['_con.txt', '_Com1', '_LPT¹.log', '_nul.txt', 'console.txt'],
  ],
  [[`${'я'.repeat(300)}.docx`], [`${'я'.repeat(117)}.docx`]],
])('files named %j come out of unzip as %j', async (given, expected) => {
  // Each file contains its own position, so a name that ends up with another file's contents is
  // noticed.
  const entries = given.map((filename, index) => ({ filename, bytes: Buffer.from(`${index}`) }));
  const files = await unzip(await createAttachmentZip(entries));
  expect(files).toEqual(Object.fromEntries(expected.map((name, index) => [name, `${index}`])));
});

test('attachments are read in batches and packed in their order', async () => {
  const batches: number[][] = [];
  const archive = await readAttachmentZip(
    Array.from({ length: 25 }, (_, index) => index),
    async (indices) => {
      batches.push(indices);
      return indices.map((index) => ({
        index,
        filename: `${index}.txt`,
        contentBase64: btoa(`${index}`),
        size: `${index}`.length,
      }));
    },
  );
  expect(batches.map(({ length }) => length)).toEqual([20, 5]);
  expect(Object.keys(await unzip(archive))).toHaveLength(25);
});

const item = { index: 0, filename: 'a', contentBase64: 'YQ==', size: 1 };
// Each row spoils one thing in the valid item above. `YR==` decodes to the same letter as `YQ==`,
// so only encoding it again shows the difference.
test.each([
  ['a missing item', []],
  ['another attachment', [{ ...item, index: 1 }]],
  ['another size', [{ ...item, size: 2 }]],
  ['a line break', [{ ...item, contentBase64: 'YQ=\n' }]],
  ['lost padding', [{ ...item, contentBase64: 'YQ' }]],
  ['stray bits', [{ ...item, contentBase64: 'YR==' }]],
])('an answer with %s makes no archive', async (_, answer) => {
  await expect(readAttachmentZip([0], async () => answer)).rejects.toThrow('не вернул все вложения');
});

test('more than 20 MiB together is refused before it is decoded', async () => {
  // Each half fits alone: the first leaves 8 MiB, and the second is refused by its computed
  // length.
  const half = { filename: 'a', contentBase64: Buffer.alloc(12 * MIB).toString('base64') };
  await expect(readAttachmentZip([0, 1], async () => [half, half])).rejects.toThrow('лимит архива 20 МиБ');
});

// The outer brackets of each row hold the arguments, so the first case passes an empty list. 1001
// is one above the highest index.
test.each([[[]], [[3, 3]], [[1001]], [[1.5]], [['1']], [undefined]])('the list %j is refused', (indices) => {
  expect(() => validateAttachmentZipIndices(indices)).toThrow('Некорректный список вложений');
});
