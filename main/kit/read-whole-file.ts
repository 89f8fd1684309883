import { open } from 'node:fs/promises';
import { UserError } from '../../shared/user-error.ts';
import { readExactly } from './read-exactly.ts';

/** Reads an ordinary file that must still be as long as it was. */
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
