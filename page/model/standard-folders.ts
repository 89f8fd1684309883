import { isManagedGmail, type PublicMailAccount } from '../../shared/accounts/account.ts';
import { isInbox, type MailFolder } from '../../shared/mail/folder.ts';
import { findStandardFolder, purposeOf } from '../../shared/mail/folder-roles.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';

export type StandardFolderId = 'INBOX' | 'starred' | 'Sent' | 'drafts' | 'Archive' | 'Trash' | 'Junk';
export type StandardFolder = { id: StandardFolderId; label: string };

/** "starred" and "drafts" are views of the page; no server has folders for them. */
export const DEFAULT_FOLDERS: readonly StandardFolder[] = [
  { id: 'INBOX', label: 'Входящие' },
  { id: 'starred', label: 'Избранное' },
  { id: 'Sent', label: 'Отправленные' },
  { id: 'drafts', label: 'Черновики' },
  { id: 'Archive', label: 'Архив' },
  { id: 'Trash', label: 'Корзина' },
  { id: 'Junk', label: 'Спам' },
];

const REAL_STANDARD_IDS = ['INBOX', 'Sent', 'Archive', 'Trash', 'Junk'] as const satisfies StandardFolderId[];
export type RealStandardFolderId = (typeof REAL_STANDARD_IDS)[number];

type ResolvedFolders = ReadonlyMap<RealStandardFolderId, MailFolder>;
/** Cached, because they are needed at every click and a mailbox may have thousands of folders. */
const known = new WeakMap<readonly MailFolder[], ResolvedFolders>();

/** The account's real folder for each standard folder that it has. */
export function resolveDefaultFolders(folders: readonly MailFolder[]): ResolvedFolders {
  const resolved = known.get(folders) ?? findDefaultFolders(folders);
  known.set(folders, resolved);
  return resolved;
}

function findDefaultFolders(folders: readonly MailFolder[]): ResolvedFolders {
  const resolved = new Map<RealStandardFolderId, MailFolder>();
  for (const id of REAL_STANDARD_IDS) {
    const folder =
      id === 'INBOX' ? folders.find(({ path }) => isInbox(path)) : findStandardFolder(folders, id);
    if (folder) resolved.set(id, folder);
  }
  return resolved;
}

export function standardFolderAt(path: string, specialUse?: string | null): StandardFolder | undefined {
  const name = isInbox(path) ? 'INBOX' : purposeOf({ path, specialUse });
  const id = name === 'Drafts' ? 'drafts' : name;
  return DEFAULT_FOLDERS.find((folder) => folder.id === id);
}

export function standardFolderOf(
  { folder, folderRole }: MessageSummary,
  folders: readonly MailFolder[],
): StandardFolder | undefined {
  return standardFolderAt(folder, folderRole ?? folders.find(({ path }) => path === folder)?.specialUse);
}

export function folderLabelOf(message: MessageSummary, folders: readonly MailFolder[]): string {
  return (
    standardFolderOf(message, folders)?.label ??
    message.folderName ??
    folders.find(({ path }) => path === message.folder)?.name ??
    message.folder
  );
}

/** Uses only the message's own data, because its account's folders may not be loaded. */
export function isInStandardFolder(
  { folder, folderRole }: MessageSummary,
  id: 'Archive' | 'Trash' | 'Junk',
): boolean {
  return standardFolderAt(folder, folderRole)?.id === id;
}

/** Gmail decides itself what was sent and what is a draft, and refuses letters that are moved there. */
export const takesNoLetters = (account: PublicMailAccount | undefined, path: string): boolean =>
  account !== undefined && isManagedGmail(account) && (path === 'Sent' || path === 'Drafts');
