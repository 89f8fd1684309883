import { open } from 'node:fs/promises';
import { UserError } from '../../../shared/user-error.ts';
import { readExactly } from './read-exactly.ts';

/** Reads a regular file, and fails if its size has changed since it was looked at. */
export async function readWholeFile(path: string, size: number): Promise<Buffer> {
  const file = await open(path, 'r').catch((cause: unknown) => {
    throw new UserError('Не удалось открыть файл. Выберите вложение заново.', { cause });
  });
  try {
    const info = await file.stat();
    if (!info.isFile() || info.size !== size) {
      throw new UserError('Размер файла изменился. Выберите вложение заново.');
    }
    return await readExactly(file, 0, size, () => new UserError('Не удалось полностью прочитать вложение.'));
  } finally {
    await file.close();
  }
}
