import { randomUUID } from 'node:crypto';
import { open, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { errorCode, UserError } from '../../shared/user-error.ts';
import { moveOver } from './replace-file.ts';

type Replace = () => Promise<void>;

/**
 * Puts a complete file at the path that the user chose, or leaves what was there. `beforeReplacing` may refuse at the
 * last moment; it calls `replace` itself.
 */
export async function saveFile(
  path: string,
  content: Uint8Array | Readable,
  beforeReplacing: (replace: Replace) => Promise<void> = (replace) => replace(),
): Promise<void> {
  const temporary = join(dirname(path), `.velmora-${randomUUID()}.tmp`);
  try {
    const file = await open(temporary, 'wx', 0o600);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await beforeReplacing(() => moveOver(temporary, path));
  } catch (error) {
    throw isFileSystemError(error) ? new UserError(saveProblem(errorCode(error)), { cause: error }) : error;
  } finally {
    await rm(temporary, { force: true }).catch(() => {});
  }
}

function isFileSystemError(error: unknown): boolean {
  return error instanceof Error && 'syscall' in error && 'errno' in error;
}

/** The system's own text is English and names the path. */
function saveProblem(code: string | undefined): string {
  switch (code) {
    case 'ENOSPC':
    case 'EDQUOT':
      return 'Не удалось сохранить файл: на диске закончилось место.';
    case 'EACCES':
    case 'EPERM':
    case 'EROFS':
      return 'Не удалось сохранить файл: в эту папку нельзя записывать.';
    case 'ENOENT':
    case 'ENOTDIR':
      return 'Не удалось сохранить файл: папка не найдена.';
    case 'EISDIR':
    case 'ENOTEMPTY':
      return 'Не удалось сохранить файл: под этим именем есть папка.';
    default:
      return 'Не удалось сохранить файл. Выберите другое место и повторите.';
  }
}
