import type { MailAccount } from '../../shared/accounts/account.ts';
import { type FolderPathChange, isBelow, validPath } from '../../shared/mail/folder.ts';
import { FOLDER_REFUSALS } from '../../shared/mail/folder-changes.ts';
import type { FolderRestorer, MailProvider } from '../mail/mail-provider.ts';
import type { FolderList } from './folder-list.ts';
import { folderMissing, gmailError, invalidResponse } from './gmail-errors.ts';
import { allMail, type GmailFolder } from './gmail-folders.ts';
import type { BeginOperation, GmailOperation } from './gmail-operation.ts';
import { isGmailId } from './gmail-values.ts';

const DELIMITER = '/';

/** A label created by the user, with its full name. */
type OwnLabel = GmailFolder & { name: string };
type Rename = { label: OwnLabel; name: string };
type Dependencies = { begin: BeginOperation; folders: FolderList };
type FolderChanges = Pick<
  MailProvider,
  'createMailFolder' | 'renameMailFolder' | 'moveMailFolder' | 'deleteMailFolder'
> &
  FolderRestorer;

/** Changes folders directly at Gmail, which has only labels whose names contain the full path. */
export function createLabelChanges({ begin, folders }: Dependencies): FolderChanges {
  /** Reads the folders anew before a change and clears the cached list after it. */
  async function change<Result>(
    account: MailAccount,
    work: (operation: GmailOperation, list: readonly GmailFolder[]) => Promise<Result>,
  ): Promise<Result> {
    const operation = await begin(account);
    const list = await folders.readAnew(operation);
    try {
      return await work(operation, list);
    } finally {
      folders.forget(account);
    }
  }

  return {
    createMailFolder: (account, { parentPath, name }) =>
      change(account, async ({ ask }, list) => {
        const path = childName(
          parentPath === undefined ? undefined : editableLabel(list, parentPath),
          labelLeaf(name),
        );
        availableLabelPath(list, path);
        const reply = await ask('/labels', { method: 'POST', body: { name: path } });
        if (!isGmailId(reply.id) || reply.name !== path) throw invalidResponse();
        return { path };
      }),

    renameMailFolder: (account, { path, name }) =>
      change(account, async (operation, list) => {
        const label = editableLabel(list, path);
        const parent = label.name.slice(0, label.name.lastIndexOf(DELIMITER) + 1);
        return changeLabelPath(operation, list, label, parent + labelLeaf(name));
      }),

    moveMailFolder: (account, { path, parentPath }) =>
      change(account, async (operation, list) => {
        const label = editableLabel(list, path);
        const parent = parentPath === undefined ? undefined : editableLabel(list, parentPath);
        if (parent && (parent === label || isBelow(parent.name, label.name, DELIMITER))) {
          throw gmailError(FOLDER_REFUSALS.intoItself);
        }
        const leaf = label.name.slice(label.name.lastIndexOf(DELIMITER) + 1);
        return changeLabelPath(operation, list, label, childName(parent, leaf));
      }),

    restoreMailFolderPath: (account, { path, target }) =>
      change(account, async (operation, list) => {
        await changeLabelPath(operation, list, editableLabel(list, path), target);
      }),

    deleteMailFolder: (account, { path }) =>
      change(account, async ({ ask }, list) => {
        const label = editableLabel(list, path);
        if (list.some((other) => isBelow(nameOf(other), label.name, DELIMITER))) {
          throw gmailError(FOLDER_REFUSALS.notEmpty);
        }
        await ask(`/labels/${label.label}`, { method: 'DELETE' });
      }),
  };
}

const nameOf = ({ name, path }: GmailFolder) => name ?? path;
const childName = (parent: OwnLabel | undefined, leaf: string) =>
  parent ? parent.name + DELIMITER + leaf : leaf;
const isOwn = (folder: GmailFolder): folder is OwnLabel => folder.name !== undefined;

function editableLabel(list: readonly GmailFolder[], path: string): OwnLabel {
  validPath(path);
  const folder = list.find((other) => other.path === path);
  if (!folder) throw folderMissing();
  if (!isOwn(folder)) throw gmailError('Служебную папку Gmail изменить нельзя.', 'GMAIL_API_FORBIDDEN');
  return folder;
}

function labelLeaf(name: unknown): string {
  if (typeof name !== 'string' || name.includes(DELIMITER)) {
    throw gmailError('Название папки Gmail не должно содержать символ «/».');
  }
  return validPath(name.trim());
}

/** Gmail compares label names without letter case. A label also must not come between existing labels and their parent. */
function availableLabelPath(others: readonly GmailFolder[], target: string): void {
  const name = validPath(target).toLowerCase();
  const isTaken = [allMail, ...others].some((other) => {
    const taken = nameOf(other).toLowerCase();
    return taken === name || isBelow(taken, name, DELIMITER);
  });
  if (isTaken) throw gmailError('Папка Gmail с таким названием уже существует.');
}

/** Gmail renames one label at a time, so the labels below it are renamed too. If one rename fails, all are undone. */
async function changeLabelPath(
  { ask }: GmailOperation,
  list: readonly GmailFolder[],
  folder: OwnLabel,
  target: string,
): Promise<FolderPathChange> {
  const { path: previousPath, name } = folder;
  if (target === name) return { path: previousPath, previousPath, renamedPaths: [], delimiter: DELIMITER };
  const below = list.filter(isOwn).filter((other) => isBelow(other.name, name, DELIMITER));
  const subtree = [folder, ...below];
  availableLabelPath(
    list.filter((other) => !subtree.includes(other as OwnLabel)),
    target,
  );
  const plan = subtree.map((label): Rename => {
    return { label, name: validPath(target + label.name.slice(name.length)) };
  });
  const attempted: Rename[] = [];
  try {
    for (const step of plan) {
      attempted.unshift(step);
      await rename(ask, step);
    }
  } catch (error) {
    await takeBack(ask, attempted);
    throw error;
  }
  const renamedPaths = plan.map(({ label, name }): [string, string] => [label.path, name]);
  return { path: target, previousPath, renamedPaths, delimiter: DELIMITER };
}

async function rename(ask: GmailOperation['ask'], { label, name }: Rename): Promise<void> {
  const reply = await ask(`/labels/${label.label}`, { method: 'PATCH', body: { name } });
  if (reply.id !== label.label || reply.name !== name) throw invalidResponse();
}

/**
 * Undoes renames. The last one may have succeeded although its answer was lost, so each label is read first. A failed
 * step doesn't stop the others.
 */
async function takeBack(ask: GmailOperation['ask'], steps: readonly Rename[]): Promise<void> {
  let failure: { cause: unknown } | undefined;
  for (const { label, name } of steps) {
    try {
      const current = await ask(`/labels/${label.label}`);
      if (current.name === name) await rename(ask, { label, name: label.name });
    } catch (cause) {
      failure ??= { cause };
    }
  }
  if (!failure) return;
  const text = 'Gmail не подтвердил изменение всех папок. Обновите список, чтобы увидеть текущие названия.';
  throw gmailError(text, 'GMAIL_API', failure.cause);
}
