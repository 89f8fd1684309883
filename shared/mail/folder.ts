import type { Badge } from '../accounts/badge.ts';
import { UserError } from '../user-error.ts';

export type MailFolder = {
  path: string;
  name: string;
  /** Also "\\Junk" if the account uses the folder for spam although the server doesn't mark it. */
  specialUse: string | null;
  /** Empty for a flat hierarchy; missing if the server reported none. */
  delimiter?: string;
  parentPath?: string;
  protected?: boolean;
  canCreateChild?: boolean;
  /** False if the folder can't hold mail. */
  selectable?: boolean;
  total?: number;
  unread?: number;
};

/** If a mailbox has more folders, only the first ones are shown. */
export const MAX_SHOWN_FOLDERS = 10_000;

/** The result of renaming or moving a folder with everything below it. */
export type FolderPathChange = {
  path: string;
  previousPath: string;
  /** Pairs of old and new path, the folder itself first; empty if nothing moved. */
  renamedPaths: [previousPath: string, path: string][];
  delimiter?: string;
};

/** The folders' badges by path, per account id. */
export type FolderAppearances = Record<string, Record<string, Badge>>;

/** The error when a badge changed on another device since the page loaded it. The page offers to load the new one. */
export const FOLDER_APPEARANCE_CHANGED =
  'Оформление папки изменилось на другом устройстве. Загрузите сохранённую версию.';

const MAX_PATH_LENGTH = 512;

/** Checks folder paths from the page, a file or another device. */
export function validPath(path: unknown): string {
  const valid =
    typeof path === 'string' &&
    path.trim() !== '' &&
    path.length <= MAX_PATH_LENGTH &&
    !/[\u0000-\u001f\u007f]/.test(path) &&
    path.isWellFormed();
  if (!valid) throw new UserError('Некорректный путь почтовой папки.', { code: 'VALIDATION' });
  return path;
}

/** Whether two paths name one folder. Only the inbox may be written in any letter case. */
export function samePath(first: string, second: string): boolean {
  return first === second || (isInbox(first) && isInbox(second));
}

export function isInbox(path: string): boolean {
  return path.toUpperCase() === 'INBOX';
}

/** Returns whether a rule can move new mail from the inbox to this folder. */
export const takesMail = ({ path, selectable }: MailFolder): boolean =>
  selectable !== false && !isInbox(path);

/** Returns whether `path` lies below `parent`. In a flat hierarchy this is always false. */
export function isBelow(path: string, parent: string, delimiter: string): boolean {
  return delimiter !== '' && path.startsWith(parent + delimiter);
}

/** If the value is the path `from` or lies below it, moves it to `to`; returns any other value unchanged. */
export function rebasePath<Value>(value: Value, from: string, to: string, delimiter: string): Value | string {
  if (typeof value !== 'string' || from === '') return value;
  return value === from || isBelow(value, from, delimiter) ? to + value.slice(from.length) : value;
}
