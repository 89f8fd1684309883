import { errorCode, UserError } from '../../shared/user-error.ts';
import { isHeld } from './held-files.ts';

/**
 * A failed write as the user should read it: the system's own text is English and names the path. `advice` stands where
 * the reason says nothing to the user. Every other failure is answered as it is.
 */
export function writeFailure(error: unknown, advice: string): unknown {
  const isOfFileSystem = error instanceof Error && 'syscall' in error && 'errno' in error;
  if (!isOfFileSystem) return error;
  const code = errorCode(error);
  // Windows has one answer for both. The folder itself has just taken a new file.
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
