import { isManagedGmail, type PublicMailAccount } from '../../shared/accounts/account.ts';
import { isInbox, type MailFolder } from '../../shared/mail/folder.ts';
import { findStandardFolder, purposeOf } from '../../shared/mail/folder-roles.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';

export type StandardFolderId = 'INBOX' | 'starred' | 'Sent' | 'drafts' | 'Archive' | 'Trash' | 'Junk';
export type StandardFolder = { id: StandardFolderId; label: string };

/** The folders of every view. "starred" and "drafts" are views of the page, never folders of a server. */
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

/** An account's real folder for each standard one it has. */
export function resolveDefaultFolders(folders: readonly MailFolder[]): Map<RealStandardFolderId, MailFolder> {
  const resolved = new Map<RealStandardFolderId, MailFolder>();
  for (const id of REAL_STANDARD_IDS) {
    const folder =
      id === 'INBOX' ? folders.find(({ path }) => isInbox(path)) : findStandardFolder(folders, id);
    if (folder) resolved.set(id, folder);
  }
  return resolved;
}

/** The standard folder that a server's folder is. */
export function standardFolderAt(path: string, specialUse?: string | null): StandardFolder | undefined {
  const name = isInbox(path) ? 'INBOX' : purposeOf({ path, specialUse });
  const id = name === 'Drafts' ? 'drafts' : name;
  return DEFAULT_FOLDERS.find((folder) => folder.id === id);
}

/** The standard folder a message lies in, if it is in one. */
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

/** As far as the message itself tells. */
export function isInStandardFolder(
  { folder, folderRole }: MessageSummary,
  id: 'Archive' | 'Trash' | 'Junk',
): boolean {
  return standardFolderAt(folder, folderRole)?.id === id;
}

/** Gmail alone says what was sent and what is a draft: it refuses every letter that is moved there. */
export const takesNoLetters = (account: PublicMailAccount | undefined, path: string): boolean =>
  account !== undefined && isManagedGmail(account) && (path === 'Sent' || path === 'Drafts');
