import { errorCode, UserError } from '../../../shared/user-error.ts';
import { isHeld } from './held-files.ts';

/**
 * Turns a failed write into a message for the user, because the system's text is English and contains paths. `advice`
 * is used when the reason wouldn't help the user. Other errors are returned unchanged.
 */
export function writeFailure(error: unknown, advice: string): unknown {
  const isOfFileSystem = error instanceof Error && 'syscall' in error && 'errno' in error;
  if (!isOfFileSystem) return error;
  const code = errorCode(error);
  // Windows reports a locked file and a missing permission alike. The folder has just accepted a new file, so the
  // file must be locked.
  const isTaken = process.platform === 'win32' && error.syscall === 'rename' && isHeld(error);
  const told = isTaken ? ': он открыт в другой программе, или под этим именем есть папка.' : reason(code);
  return new UserError(`Не удалось сохранить файл${told ?? `. ${advice}`}`, { code, cause: error });
}

function reason(code: string | undefined): string | undefined {
  switch (code) {
    case 'ENOSPC':
    case 'EDQUOT':
      return ': на диске закончилось место.';
    case 'EACCES':
    case 'EPERM':
    case 'EROFS':
      return ': в эту папку нельзя записывать.';
    case 'ENOENT':
    case 'ENOTDIR':
      return ': папка не найдена.';
    case 'EISDIR':
    case 'ENOTEMPTY':
      return ': под этим именем есть папка.';
    default:
      return undefined;
  }
}
