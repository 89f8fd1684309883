import type { Badge } from '../accounts/badge.ts';
import { UserError } from '../user-error.ts';

export type MailFolder = {
  path: string;
  name: string;
  /** "\\Junk" also for the folder that the account uses as spam without the server's flag. */
  specialUse: string | null;
  /** Empty for a flat hierarchy, absent when the server reported none. */
  delimiter?: string;
  parentPath?: string;
  protected?: boolean;
  canCreateChild?: boolean;
  /** False marks a folder that cannot hold mail; absent means it can. */
  selectable?: boolean;
  total?: number;
  unread?: number;
};

/** Of a mailbox with more folders the first ones are shown. */
export const MAX_SHOWN_FOLDERS = 10_000;

/** What a rename or a move did to a folder and everything below it. */
export type FolderPathChange = {
  path: string;
  previousPath: string;
  /** Old path and new path, the folder itself first; empty when nothing moved. */
  renamedPaths: [previousPath: string, path: string][];
  delimiter?: string;
};

/** Folder path to its mark, per account id. */
export type FolderAppearances = Record<string, Record<string, Badge>>;

/** The refusal to overwrite a mark that the user never saw. The page offers to load it. */
export const FOLDER_APPEARANCE_CHANGED =
  'Оформление папки изменилось на другом устройстве. Загрузите сохранённую версию.';

const MAX_PATH_LENGTH = 512;

/** The one check of folder paths that come from the page, a file or another device. */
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

/** Whether a rule can send new mail there, out of the inbox. */
export const takesMail = ({ path, selectable }: MailFolder): boolean =>
  selectable !== false && !isInbox(path);

/** Whether `path` lies somewhere below `parent`. A flat hierarchy has nothing below anything. */
export function isBelow(path: string, parent: string, delimiter: string): boolean {
  return delimiter !== '' && path.startsWith(parent + delimiter);
}

/** Carries a path that is, or lies below, `from` over to `to`; any other value stays as it is. */
export function rebasePath<Value>(value: Value, from: string, to: string, delimiter: string): Value | string {
  if (typeof value !== 'string' || from === '') return value;
  return value === from || isBelow(value, from, delimiter) ? to + value.slice(from.length) : value;
}
