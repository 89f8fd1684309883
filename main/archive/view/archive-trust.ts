import { isManagedGmail, type MailAccount } from '../../../shared/accounts/account.ts';
import type { MessagePlace, MessageRef, MessageSummary } from '../../../shared/mail/message.ts';
import { matchesMailboxIdentity, overImap } from '../../accounts/mailbox-identity.ts';
import { listingPath, projectedPath } from '../../changes/folder-paths.ts';
import { isCurrentMethodRef, sameMethodEpoch, withMethodEpoch } from '../../mail/access/method-reference.ts';
import { resolveFolder } from '../../mail/change/mail-folder-roles.ts';
import type { ArchiveFolderEntry } from '../store/archive-folder-entry.ts';
import type { ArchiveFolderState } from '../store/archive-folder-state.ts';
import type { MailArchiveAccess } from '../store/mail-archive-access.ts';
import type { MailArchiveWorker } from '../store/mail-archive-worker.ts';

/** The stored mail and the worker that keeps it up to date. */
export type LocalMail = { archive: MailArchiveAccess; sync: MailArchiveWorker };

export type LocalFolder = {
  catalog: readonly ArchiveFolderEntry[];
  path: string;
  state: ArchiveFolderState;
};

/** A folder version and the sign-in method under which it was stored. */
export type LocalScope = Required<Pick<MessageRef, 'accountId' | 'folder' | 'uidValidity'>> & {
  methodEpoch?: number;
};

/** Returns true if a stored copy belongs to the account's current mailbox. */
function matchesArchiveMailbox(account: MailAccount, { mailboxId }: { mailboxId: string }): boolean {
  // The copy may have been made before the mailbox was connected through the sync service.
  return [account, overImap(account)].some((known) => matchesMailboxIdentity(known, mailboxId));
}

/**
 * Returns the stored folder list if it belongs to the account's current mailbox. After a folder change the old list
 * is only a fallback, for when the server doesn't answer or the download is paused.
 */
export async function localCatalog(
  { archive, sync }: LocalMail,
  account: MailAccount,
  isFallback = false,
): Promise<ArchiveFolderEntry[] | null> {
  if (!isFallback && sync.isFolderCatalogInvalidated(account.id)) return null;
  const catalog = await archive.getFolders(account.id);
  return catalog?.every((entry) => matchesArchiveMailbox(account, entry)) ? catalog : null;
}

/** Returns the server's path of a stored folder; null if it was deleted. */
export function presentPath({ sync }: LocalMail, { id }: MailAccount, path: string): string | null {
  return projectedPath(sync.changesSinceCatalog?.(id) ?? [], path);
}

/** Returns stored messages with the server's paths of their folders. */
export function withPresentPaths(
  local: LocalMail,
  account: MailAccount,
  messages: MessageSummary[],
): MessageSummary[] {
  return messages.map((message) => {
    const folder = presentPath(local, account, message.folder) ?? message.folder;
    return folder === message.folder ? message : { ...message, folder };
  });
}

/** Returns the state of a folder's copy if it belongs to the account's current mailbox. */
async function localState(
  { archive }: LocalMail,
  account: MailAccount,
  path: string,
  uidValidity?: string,
): Promise<ArchiveFolderState | null> {
  const state = await archive.getFolder(account.id, path, uidValidity);
  return state && matchesArchiveMailbox(account, state) ? state : null;
}

/**
 * Finds the copy of a folder by the server's path. After a rename the copy keeps its old path until the folder list has
 * been read again. On a full disk that may take long.
 */
async function localCopy(local: LocalMail, account: MailAccount, path: string, uidValidity?: string) {
  const before = listingPath(local.sync.changesSinceCatalog?.(account.id) ?? [], path);
  const copy = before === null ? null : await localState(local, account, before, uidValidity);
  if (before !== null && copy) return { path: before, state: copy };
  // If the server's answer to the rename came late, the new copy may already have replaced the old one.
  if (before === path || presentPath(local, account, path) !== path) return null;
  const state = await localState(local, account, path, uidValidity);
  return state && { path, state };
}

/** Returns the states of several folders by path. Folders without a usable state are left out. */
export async function localStates(
  { archive }: LocalMail,
  account: MailAccount,
  paths: readonly string[],
): Promise<Map<string, ArchiveFolderState>> {
  const states = await archive.getFolderStates(account.id, paths);
  return new Map(
    paths.flatMap((path, index) => {
      const state = states[index];
      return state && matchesArchiveMailbox(account, state) ? [[path, state]] : [];
    }),
  );
}

/** Finds the folder of a listing by its path or its role. */
export async function localFolder(
  local: LocalMail,
  account: MailAccount,
  { folder = 'INBOX', exactFolder }: { folder?: string; exactFolder?: boolean },
  isFallback = false,
): Promise<LocalFolder | null> {
  const catalog = await localCatalog(local, account, isFallback);
  if (!catalog) return null;
  const listFolders = async () =>
    catalog.map((entry) => ({ ...entry, path: presentPath(local, account, entry.path) ?? entry.path }));
  const path = exactFolder ? folder : await resolveFolder({ listFolders }, folder);
  const copy = await localCopy(local, account, path);
  return copy?.state.ready ? { catalog, ...copy } : null;
}

/** Returns where the message of a reference is stored; null if the folder's copy is of another version or not ready. */
export async function localMessageScope(
  local: LocalMail,
  account: MailAccount,
  ref: Omit<MessagePlace, 'uid'>,
): Promise<LocalScope | null> {
  const { folder, uidValidity } = ref;
  const isOfPresentMethod = isCurrentMethodRef(account, ref);
  if (!uidValidity && (isManagedGmail(account) || !isOfPresentMethod)) return null;
  const copy = await localCopy(local, account, folder, uidValidity);
  if (!copy) return null;
  const { path, state } = copy;
  const isSame =
    state.ready &&
    sameMethodEpoch(state, ref.methodEpoch) &&
    (!uidValidity || uidValidity === state.uidValidity);
  if (!isSame) return null;
  const scope = { accountId: account.id, folder: path, uidValidity: state.uidValidity };
  return withMethodEpoch(scope, state.methodEpoch);
}

/** Returns a stored summary for a listing, with its folder's role and the sign-in method. */
export function asListed(
  summary: MessageSummary,
  catalog: readonly ArchiveFolderEntry[],
  { methodEpoch }: { methodEpoch?: number | undefined },
): MessageSummary {
  const { folderRole, ...message } = summary;
  const folder = catalog.find(({ path }) => path === summary.folder);
  // The stored role may be that of the message's former folder.
  const role = folder ? folder.specialUse : folderRole;
  return withMethodEpoch(role ? { ...message, folderRole: role } : message, methodEpoch);
}
