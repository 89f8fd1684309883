import { UserError } from '../user-error.ts';
import { isBelow, isInbox, type MailFolder, samePath, validPath } from './folder.ts';

/*
 * What every change of folders has to keep to. It is checked against the folders that the user sees, and again by whoever
 * asks the server, against those that are there by then.
 */

type Placed = { path: string };

export const FOLDER_REFUSALS = {
  notEmpty: 'Сначала удалите или переместите вложенные папки.',
  noSubfolders: 'В этой папке нельзя создавать вложенные папки.',
  intoItself: 'Нельзя переместить папку в неё саму или в её вложенную папку.',
  taken: 'Папка с таким названием уже существует.',
} as const;

/** The folders that the program and the server rely on: they keep their name and their place. */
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

/** Whether a folder has the path, or lies below it. */
export function isPathTaken(folders: readonly Placed[], path: string, delimiter: string): boolean {
  return folders.some((folder) => samePath(folder.path, path) || isBelow(folder.path, path, delimiter));
}

export function isWithin({ path }: Placed, folder: Placed, delimiter: string): boolean {
  return path === folder.path || isBelow(path, folder.path, delimiter);
}

/** The last part of a path, as somebody has typed it. */
export function folderLeaf(typed: unknown, delimiter: string): string {
  const name = validPath(typed).trim();
  if (delimiter === '' || !name.includes(delimiter)) return name;
  throw new UserError(`Название папки не должно содержать разделитель «${delimiter}».`, {
    code: 'VALIDATION',
  });
}

/** Old path and new path of a folder and all below it, which go along. */
export function pathsAfterMove(
  [folder, ...below]: readonly [Placed, ...Placed[]],
  path: string,
): [previousPath: string, path: string][] {
  return [folder, ...below].map((moved) => [
    moved.path,
    validPath(path + moved.path.slice(folder.path.length)),
  ]);
}
