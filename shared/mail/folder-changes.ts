import { UserError } from '../user-error.ts';
import { isBelow, isInbox, type MailFolder, samePath, validPath } from './folder.ts';

/*
 * The rules for changing folders. They are checked against the folders that the user sees, and again before the
 * request against the folders that the server has then.
 */

type Placed = { path: string };

export const FOLDER_REFUSALS = {
  notEmpty: 'Сначала удалите или переместите вложенные папки.',
  noSubfolders: 'В этой папке нельзя создавать вложенные папки.',
  intoItself: 'Нельзя переместить папку в неё саму или в её вложенную папку.',
  taken: 'Папка с таким названием уже существует.',
} as const;

/** Returns whether the program or the server relies on a folder, which then can't be renamed or moved. */
export function isProtectedFolder(folder: MailFolder): boolean {
  return folder.protected ?? (Boolean(folder.specialUse) || isInbox(folder.path));
}

export function foldersBelow<Folder extends Placed>(
  folders: readonly Folder[],
  path: string,
  delimiter: string,
): Folder[] {
  return folders.filter((folder) => isBelow(folder.path, path, delimiter));
}

/** Returns whether a folder has this path or lies below it. */
export function isPathTaken(folders: readonly Placed[], path: string, delimiter: string): boolean {
  return folders.some((folder) => samePath(folder.path, path) || isBelow(folder.path, path, delimiter));
}

export function isWithin({ path }: Placed, folder: Placed, delimiter: string): boolean {
  return path === folder.path || isBelow(path, folder.path, delimiter);
}

/** Checks the name that the user typed, the last part of a path. */
export function folderLeaf(typed: unknown, delimiter: string): string {
  const name = validPath(typed).trim();
  if (delimiter === '' || !name.includes(delimiter)) return name;
  throw new UserError(`Название папки не должно содержать разделитель «${delimiter}».`, {
    code: 'VALIDATION',
  });
}

/** Returns the old and new paths of a folder and of all folders below it. */
export function pathsAfterMove(
  [folder, ...below]: readonly [Placed, ...Placed[]],
  path: string,
): [previousPath: string, path: string][] {
  return [folder, ...below].map((moved) => [
    moved.path,
    validPath(path + moved.path.slice(folder.path.length)),
  ]);
}
