import { open } from 'node:fs/promises';
import { UserError } from '../../shared/user-error.ts';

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
    const content = Buffer.alloc(size);
    for (let length = 0; length < size; ) {
      const { bytesRead } = await file.read(content, length, size - length, length);
      if (bytesRead === 0) throw new UserError('Не удалось полностью прочитать вложение.');
      length += bytesRead;
    }
    return content;
  } finally {
    await file.close();
  }
}
