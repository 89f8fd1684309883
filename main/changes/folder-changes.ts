import { type MailFolder, rebasePath, samePath, validPath } from '../../shared/mail/folder.ts';
import {
  FOLDER_REFUSALS,
  folderLeaf,
  foldersBelow,
  isPathTaken,
  isProtectedFolder,
  isWithin,
  pathsAfterMove,
} from '../../shared/mail/folder-changes.ts';
import { UserError } from '../../shared/user-error.ts';
import type { FolderChangePlan, FolderInputs, FolderOperation } from './mail-mutation.ts';

/** Plans a folder change, based on the folders that the user sees. Throws an explanation if the change is impossible. */
export function planFolderChange<Operation extends FolderOperation>(
  folders: readonly MailFolder[],
  operation: Operation,
  input: FolderInputs[Operation],
): FolderChangePlan {
  const { path, parentPath, name } = input as { path?: string; parentPath?: string; name?: string };
  const current = operation === 'createMailFolder' ? undefined : findFolder(folders, path);
  if (current && isProtectedFolder(current)) refuse('Служебную папку нельзя изменить.');

  const delimiter = current?.delimiter ?? folders.find((folder) => 'delimiter' in folder)?.delimiter ?? '/';
  const subfolders = current ? foldersBelow(folders, current.path, delimiter) : [];
  if (current && operation === 'deleteMailFolder') {
    if (subfolders.length > 0) refuse(FOLDER_REFUSALS.notEmpty);
    return { previousPath: current.path, delimiter, renamedPaths: [[current.path, null]] };
  }
  if (subfolders.some(isProtectedFolder)) refuse('В этой папке находятся служебные папки.');

  const parent = parentPath === undefined ? undefined : findFolder(folders, parentPath);
  if (parent) requireRoomBelow(parent, current, delimiter);
  const leaf = current && operation === 'moveMailFolder' ? current.name : folderLeaf(name, delimiter);
  const renamed = operation === 'renameMailFolder' ? current : undefined;
  const newPath = validPath(pathPrefix(folders, renamed, parent, delimiter) + leaf);
  const moved = current?.path !== newPath;
  if (moved && isPathTaken(folders, newPath, delimiter)) refuse(FOLDER_REFUSALS.taken);

  const entry: MailFolder = {
    ...(current ?? { specialUse: null, canCreateChild: delimiter !== '' }),
    name: leaf,
    path: newPath,
    delimiter,
    selectable: true,
    parentPath: (renamed ? renamed.parentPath : parent?.path) ?? '',
  };
  if (!current) return { path: newPath, entry, delimiter, renamedPaths: [] };
  return {
    previousPath: current.path,
    path: newPath,
    entry,
    delimiter,
    renamedPaths: moved ? pathsAfterMove([current, ...subfolders], newPath) : [],
  };
}

function requireRoomBelow(parent: MailFolder, moving: MailFolder | undefined, delimiter: string): void {
  if (!parent.delimiter || parent.canCreateChild === false || parent.delimiter !== delimiter) {
    refuse(FOLDER_REFUSALS.noSubfolders);
  }
  if (moving && isWithin(parent, moving, delimiter)) refuse(FOLDER_REFUSALS.intoItself);
}

/** Returns the part of the new path before the name. A renamed folder stays in its parent. */
function pathPrefix(
  folders: readonly MailFolder[],
  renamed: MailFolder | undefined,
  parent: MailFolder | undefined,
  delimiter: string,
): string {
  if (renamed) return renamed.path.slice(0, renamed.path.length - renamed.name.length);
  return parent ? parent.path + delimiter : namespacePrefix(folders);
}

/** Returns the folders after the planned changes. Changes that the list already includes have no effect. */
export function applyFolderChanges(
  folders: readonly MailFolder[],
  plans: Iterable<FolderChangePlan>,
): MailFolder[] {
  const listed = new Map(folders.map((folder) => [folder.path, folder]));
  for (const plan of plans) {
    if (plan.previousPath === undefined) {
      if (plan.entry && !listed.has(plan.entry.path)) listed.set(plan.entry.path, plan.entry);
      continue;
    }
    for (const [oldPath, newPath] of plan.renamedPaths) {
      const folder = listed.get(oldPath);
      listed.delete(oldPath);
      if (!folder || newPath === null || listed.has(newPath)) continue;
      listed.set(
        newPath,
        oldPath === plan.previousPath ? { ...folder, ...plan.entry } : movedBelow(folder, plan, newPath),
      );
    }
  }
  return [...listed.values()];
}

function movedBelow(folder: MailFolder, plan: FolderChangePlan, path: string): MailFolder {
  const parentPath = rebasePath(folder.parentPath, plan.previousPath ?? '', plan.path ?? '', plan.delimiter);
  return { ...folder, path, ...(parentPath === undefined ? {} : { parentPath }) };
}

function findFolder(folders: readonly MailFolder[], path: unknown): MailFolder {
  const wanted = validPath(path);
  const folder = folders.find((candidate) => samePath(candidate.path, wanted));
  return folder ?? refuse('Папка отсутствует. Обновите список папок.');
}

/** Returns the prefix of all top-level paths on this server, such as "INBOX.". */
function namespacePrefix(folders: readonly MailFolder[]): string {
  const example = folders.find(
    ({ parentPath, path, name }) => parentPath === '' && path !== name && path.endsWith(name),
  );
  return example ? example.path.slice(0, example.path.length - example.name.length) : '';
}

function refuse(message: string): never {
  throw new UserError(message, { code: 'VALIDATION' });
}
