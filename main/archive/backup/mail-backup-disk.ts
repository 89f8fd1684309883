/*
 * Checks free space before backup data is written and turns storage errors into messages for the
 * user.
 */
import { statfs } from 'node:fs/promises';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { isOutOfSpace } from '../../kit/files/storage-failure.ts';

const NO_ANSWER = ['ENOSYS', 'ENOTSUP', 'EOPNOTSUPP'];
const NO_ACCESS = ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM', 'EBUSY', 'EROFS', 'ENAMETOOLONG'];

export async function requireSpace(folder: string, bytes: number): Promise<void> {
  try {
    const { bavail, bsize } = await statfs(folder);
    // 1000 free blocks of 4096 bytes hold 4096000 bytes, so a request for 5000000 fails. A block
    // size of 0 says nothing and is ignored.
    if (bsize > 0 && bavail * bsize < bytes) throw noSpace();
  } catch (error) {
    // A file system that can't report its free space passes the check.
    if (!NO_ANSWER.includes(errorCode(error) ?? '')) throw error;
  }
}

/** Returns the error to show. File system errors are replaced: they are in English and contain paths. */
export function backupFailure(error: unknown): unknown {
  // Node's system errors carry `syscall`. Others, such as a `UserError`, pass unchanged.
  if (!(error instanceof Error && 'syscall' in error)) return error;
  if (isOutOfSpace(error)) return noSpace(error);
  if (!NO_ACCESS.includes(errorCode(error) ?? '')) return error;
  return new UserError('Нет доступа к выбранному файлу или папке. Выберите другое место.', { cause: error });
}

function noSpace(cause?: unknown): UserError {
  return new UserError('На диске недостаточно места для резервной копии писем.', { cause });
}
