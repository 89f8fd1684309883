import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { collectArchiveAttachment, safeFilename } from './attachment-content.ts';

test.each([
  ['C:\\Документы\\счёт.pdf', 'счёт.pdf'],
  ['../../etc/passwd', 'passwd'],
  ['папка/', 'папка'],
  [`счёт.pdf${' '.repeat(90)}.exe`, 'счёт.pdf .exe'],
  ['счёт\u202efdp.exe', 'счётfdp.exe'],
  ['\x00\x1f', 'attachment'],
  ['', 'attachment'],
  [`${'я'.repeat(250)}.pdf`, `${'я'.repeat(196)}.pdf`],
])('%j is saved as %j', (name, safe) => {
  expect(safeFilename(name)).toBe(safe);
});

test('a part beyond the limit is measured but not kept', async () => {
  const part = () => Readable.from([Buffer.from('123'), Buffer.from('45')]);
  expect(await collectArchiveAttachment(part(), 5)).toEqual({ size: 5, content: Buffer.from('12345') });
  expect(await collectArchiveAttachment(part(), 4)).toEqual({ size: 5 });
});
