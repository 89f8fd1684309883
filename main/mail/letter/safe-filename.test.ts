/*
 * Checks the names under which attachments are saved: paths, control characters, invisible gaps,
 * direction marks, empty names and overlong ones.
 */
import { expect, test } from 'vitest';
import { safeFilename } from './safe-filename.ts';

// In the last case, 196 letters and the four characters of ".pdf" make exactly the limit of 200.
test.each([
  ['C:\\Документы\\счёт.pdf', 'счёт.pdf'],
  ['../../etc/passwd', 'passwd'],
  ['папка/', 'папка'],
  [`счёт.pdf${' '.repeat(90)}.exe`, 'счёт.pdf .exe'],
  [`счёт.pdf${'\u2800\u200b'.repeat(90)}.exe`, 'счёт.pdf .exe'],
  [`счёт.pdf${'\u3164'.repeat(90)}.exe`, 'счёт.pdf .exe'],
  ['счёт\u202efdp.exe', 'счётfdp.exe'],
  ['\x00\x1f', 'attachment'],
  ['', 'attachment'],
  [`${'я'.repeat(250)}.pdf`, `${'я'.repeat(196)}.pdf`],
])('%j is saved as %j', (name, safe) => {
  expect(safeFilename(name)).toBe(safe);
});
