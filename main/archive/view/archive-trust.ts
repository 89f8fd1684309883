import { isManagedGmail, type MailAccount } from '../../../shared/accounts/account.ts';
import type { MessagePlace, MessageRef, MessageSummary } from '../../../shared/mail/message.ts';
import { matchesMailboxIdentity, overImap } from '../../accounts/mailbox-identity.ts';
import { resolveFolder } from '../../mail/mail-folder-roles.ts';
import { isCurrentMethodRef, sameMethodEpoch, withMethodEpoch } from '../../mail/method-reference.ts';
import type { ArchiveFolderEntry } from '../store/archive-folder-entry.ts';
import type { ArchiveFolderState } from '../store/archive-folder-state.ts';
import type { MailArchiveAccess } from '../store/mail-archive-access.ts';
import type { MailArchiveWorker } from '../store/mail-archive-worker.ts';

/** The stored mail and what keeps it up to date. */
export type LocalMail = { archive: MailArchiveAccess; sync: MailArchiveWorker };

/** One folder whose copy may answer listings. */
export type LocalFolder = {
  catalog: readonly ArchiveFolderEntry[];
  path: string;
  state: ArchiveFolderState;
};

/** One version of a folder, with the sign-in method that it was stored under. */
export type LocalScope = Required<Pick<MessageRef, 'accountId' | 'folder' | 'uidValidity'>> & {
  methodEpoch?: number;
};

/** Whether a stored copy is of the mailbox that the account has now. */
export function matchesArchiveMailbox(account: MailAccount, { mailboxId }: { mailboxId: string }): boolean {
  // The copy may be from before the sync service took the mailbox over.
  return [account, overImap(account)].some((known) => matchesMailboxIdentity(known, mailboxId));
}

/**
 * The stored folder list, when it is certainly that of the mailbox. One from before the last change of a folder
 * counts only as a fallback: while the server is away or the download is paused, nothing newer comes.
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

/** The state of a folder's copy, when it is of the mailbox that the account has now. */
export async function localState(
  { archive }: LocalMail,
  account: MailAccount,
  path: string,
  uidValidity?: string,
): Promise<ArchiveFolderState | null> {
  const state = await archive.getFolder(account.id, path, uidValidity);
  return state && matchesArchiveMailbox(account, state) ? state : null;
}

/** The states of several folders, by their path, without those that have none. */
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

/** The folder of a listing, which may be named by its role. */
export async function localFolder(
  local: LocalMail,
  account: MailAccount,
  { folder = 'INBOX', exactFolder }: { folder?: string; exactFolder?: boolean },
  isFallback = false,
): Promise<LocalFolder | null> {
  const catalog = await localCatalog(local, account, isFallback);
  if (!catalog) return null;
  const path = exactFolder ? folder : await resolveFolder({ listFolders: async () => catalog }, folder);
  const state = await localState(local, account, path);
  return state?.ready ? { catalog, path, state } : null;
}

/** Where the message of a reference is stored, if its folder's copy can be relied on for it. */
export async function localMessageScope(
  local: LocalMail,
  account: MailAccount,
  ref: Omit<MessagePlace, 'uid'>,
): Promise<LocalScope | null> {
  const { folder, uidValidity } = ref;
  const isOfPresentMethod = isCurrentMethodRef(account, ref);
  if (!uidValidity && (isManagedGmail(account) || !isOfPresentMethod)) return null;
  const state = await localState(local, account, folder, uidValidity);
  const isSame =
    state?.ready &&
    sameMethodEpoch(state, ref.methodEpoch) &&
    (!uidValidity || uidValidity === state.uidValidity);
  if (!isSame) return null;
  const scope = { accountId: account.id, folder, uidValidity: state.uidValidity };
  return withMethodEpoch(scope, state.methodEpoch);
}

/** A stored summary as listings show it: with the role of its folder and the sign-in method it is known under. */
export function asListed(
  summary: MessageSummary,
  catalog: readonly ArchiveFolderEntry[],
  { methodEpoch }: { methodEpoch?: number | undefined },
): MessageSummary {
  const { folderRole, ...message } = summary;
  const folder = catalog.find(({ path }) => path === summary.folder);
  // What is stored may be the role of a folder that the message has left.
  const role = folder ? folder.specialUse : folderRole;
  return withMethodEpoch(role ? { ...message, folderRole: role } : message, methodEpoch);
}
