import {
  type FolderPathChange,
  isInbox,
  MAX_SHOWN_FOLDERS,
  type MailFolder,
  samePath,
  validPath,
} from '../../../shared/mail/folder.ts';
import {
  FOLDER_REFUSALS,
  folderLeaf,
  foldersBelow,
  isPathTaken,
  isWithin,
  pathsAfterMove,
} from '../../../shared/mail/folder-changes.ts';
import { UserError } from '../../../shared/user-error.ts';
import { fail } from '../../kit/input/mail-input.ts';
import type { ListedFolder } from '../access/mail-access.ts';
import type { ImapClient, ImapFolder, Namespace } from '../imap/imap-client.ts';
import { ImapFailure } from '../imap/imap-failure.ts';
import { isSelectableFolder } from '../imap/imap-values.ts';
import { findSpamFolder } from './mail-folder-roles.ts';

type Tree = { folders: readonly ImapFolder[]; namespace: Namespace };
type Verb = 'создать' | 'переименовать' | 'переместить' | 'удалить';

const specialFlags = /^\\(all|archive|drafts|flagged|important|inbox|junk|sent|spam|starred|trash)$/i;

/** The folders that can contain mail, with their counts, for the page. */
export async function listMailFolders(client: ImapClient): Promise<ListedFolder[]> {
  const folders = await client.listFolders({ counts: true });
  const namespace = await client.namespace();
  const spam = findSpamFolder(folders);
  const shown = folders.filter(isSelectableFolder).slice(0, MAX_SHOWN_FOLDERS);
  return shown.map((folder) => {
    const { path, name, delimiter, parentPath, total, unread, version, specialUse = null } = folder;
    // If the server keeps all folders under "INBOX.", those are shown at the top level.
    const isTopLevel = delimiter && namespace.prefix && parentPath + delimiter === namespace.prefix;
    return {
      path,
      name,
      specialUse: folder === spam ? '\\Junk' : specialUse,
      ...(delimiter !== undefined && { delimiter }),
      parentPath: isTopLevel ? '' : parentPath,
      ...folderPermissions(folder, namespace),
      ...(total !== undefined && { total }),
      ...(unread !== undefined && { unread }),
      ...(version && { version }),
    };
  });
}

function folderPermissions(
  folder: ImapFolder,
  namespace: Namespace,
): Pick<MailFolder, 'protected' | 'canCreateChild'> {
  const known = folder.delimiter ?? namespace.delimiter;
  const isClosed = hasAttribute(folder, '\\noinferiors') || known === '';
  return { ...(isProtected(folder) && { protected: true }), ...(isClosed && { canCreateChild: false }) };
}

export async function createFolder(
  client: ImapClient,
  { parentPath, name }: { parentPath?: string; name: string },
): Promise<{ path: string }> {
  if (parentPath !== undefined) validPath(parentPath);
  const tree = await readTree(client);
  const { folders, namespace } = tree;
  const parent = parentPath === undefined ? undefined : findFolder(tree, parentPath);
  const delimiter = parent
    ? openDelimiter(tree, parent)
    : (namespace.delimiter ?? folders[0]?.delimiter ?? '');
  const path = (parent ? parent.path + delimiter : namespace.prefix) + validName(name, delimiter);
  assertSafeTarget(tree, path);
  if (folders.some((folder) => folder.path === path)) conflict();
  if (!(await folderCommand('создать', client.createFolder(path)))) conflict();
  return { path };
}

export async function renameFolder(
  client: ImapClient,
  input: { path: string; name: string },
): Promise<FolderPathChange> {
  validPath(input.path);
  const tree = await readTree(client);
  const folder = findMutableFolder(tree, input.path, 'переименовать');
  const delimiter = delimiterFor(tree, folder);
  const target = folderPathPrefix(tree, folder.path, delimiter) + validName(input.name, delimiter);
  return renameFolderPath(client, tree, folder, target, 'переименовать');
}

export async function moveFolder(
  client: ImapClient,
  { path, parentPath }: { path: string; parentPath?: string },
): Promise<FolderPathChange> {
  validPath(path);
  if (parentPath !== undefined) validPath(parentPath);
  const tree = await readTree(client);
  const folder = findMutableFolder(tree, path, 'переместить');
  const delimiter = delimiterFor(tree, folder);
  const parent = parentPath === undefined ? undefined : findFolder(tree, parentPath);
  if (parent && isWithin(parent, folder, delimiter)) fail(FOLDER_REFUSALS.intoItself);
  const newDelimiter = parent ? openDelimiter(tree, parent) : (tree.namespace.delimiter ?? delimiter);
  if (newDelimiter !== delimiter) fail('Почтовый сервер использует разные разделители для этих папок.');
  const leaf = folder.path.slice(folderPathPrefix(tree, folder.path, delimiter).length);
  const target = (parent ? parent.path + delimiter : tree.namespace.prefix) + leaf;
  return renameFolderPath(client, tree, folder, target, 'переместить');
}

export async function deleteFolder(client: ImapClient, { path }: { path: string }): Promise<void> {
  validPath(path);
  const tree = await readTree(client);
  const folder = findMutableFolder(tree, path, 'удалить');
  if (hasAttribute(folder, '\\haschildren') || descendants(tree, folder).length > 0) {
    fail(FOLDER_REFUSALS.notEmpty, 'FOLDER_NOT_EMPTY');
  }
  await folderCommand('удалить', client.deleteFolder(folder.path));
}

/** Renames a folder. The server renames its subfolders with it. Everything is checked before the command is sent. */
async function renameFolderPath(
  client: ImapClient,
  tree: Tree,
  folder: ImapFolder,
  target: string,
  verb: Verb,
): Promise<FolderPathChange> {
  assertSafeTarget(tree, target);
  const { path: previousPath } = folder;
  if (target === previousPath) return { path: target, previousPath, renamedPaths: [] };
  const delimiter = delimiterFor(tree, folder);
  const below = descendants(tree, folder);
  if (below.some(isProtected)) fail(`Нельзя ${verb} папку, в которой находятся служебные папки.`);
  if (isPathTaken(tree.folders, target, delimiter)) conflict();
  const renamedPaths = pathsAfterMove([folder, ...below], target);
  await folderCommand(verb, client.renameFolder(previousPath, target));
  return { path: target, previousPath, renamedPaths, delimiter };
}

async function readTree(client: ImapClient): Promise<Tree> {
  const folders = await client.listFolders();
  const existing = folders.filter((folder) => !hasAttribute(folder, '\\nonexistent'));
  return { folders: existing, namespace: await client.namespace() };
}

function findFolder({ folders }: Tree, path: string): ImapFolder {
  return folders.find((folder) => samePath(folder.path, path)) ?? missing();
}

function findMutableFolder(tree: Tree, path: string, verb: Verb): ImapFolder {
  const folder = findFolder(tree, path);
  if (isProtected(folder)) fail(`Служебную папку нельзя ${verb}.`);
  assertSafeTarget(tree, folder.path);
  return folder;
}

function isProtected(folder: ImapFolder): boolean {
  const isMarked = [...folder.flags].some((flag) => specialFlags.test(flag));
  return isInbox(folder.path) || folder.specialUse !== undefined || isMarked;
}

function hasAttribute({ flags }: ImapFolder, attribute: string): boolean {
  return [...flags].some((flag) => flag.toLowerCase() === attribute);
}

/** Refuses paths that the server could interpret as a different folder. */
function assertSafeTarget({ namespace }: Tree, path: string): void {
  validPath(path);
  if (isInbox(path)) fail('Входящие — служебная папка.');
  if (!path.startsWith(namespace.prefix)) {
    fail('Этот сервер не поддерживает изменение папки в данном разделе.');
  }
}

function validName(name: unknown, delimiter: string): string {
  if (typeof name !== 'string' || name.trim() === '') return fail('Введите название почтовой папки.');
  return folderLeaf(name, delimiter);
}

function delimiterFor({ namespace }: Tree, folder: ImapFolder): string {
  return folder.delimiter ?? namespace.delimiter ?? '';
}

/** The delimiter of a folder that can have subfolders. */
function openDelimiter(tree: Tree, parent: ImapFolder): string {
  const delimiter = delimiterFor(tree, parent);
  return delimiter === '' || hasAttribute(parent, '\\noinferiors')
    ? fail(FOLDER_REFUSALS.noSubfolders)
    : delimiter;
}

/** The part before the last component, or at least the namespace prefix. */
function folderPathPrefix({ namespace }: Tree, path: string, delimiter: string): string {
  const end = delimiter === '' ? 0 : path.lastIndexOf(delimiter) + 1;
  return path.slice(0, Math.max(end, namespace.prefix.length));
}

function descendants(tree: Tree, folder: ImapFolder): ImapFolder[] {
  return foldersBelow(tree.folders, folder.path, delimiterFor(tree, folder));
}

/** Runs a command that changes folders, and adds an explanation for the user if it fails. */
async function folderCommand<Answer>(verb: Verb, command: Promise<Answer>): Promise<Answer> {
  try {
    return await command;
  } catch (error) {
    const code = error instanceof ImapFailure ? error.serverResponseCode : undefined;
    if (code === 'ALREADYEXISTS') return conflict();
    if (code === 'NONEXISTENT') return missing();
    if (code === 'NOPERM' || code === 'CANNOT' || code === 'NOTSUPPORTED') {
      return fail('Почтовый сервер отклонил изменение папки.');
    }
    throw new UserError(
      `Не удалось ${verb} папку на почтовом сервере. Проверьте доступ к папке и обновите список.`,
      { cause: error },
    );
  }
}

function missing(): never {
  return fail('Папка отсутствует на сервере. Обновите список папок.', 'FOLDER_MISSING');
}

function conflict(): never {
  return fail(FOLDER_REFUSALS.taken, 'FOLDER_CONFLICT');
}
