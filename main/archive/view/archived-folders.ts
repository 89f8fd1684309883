import { isInbox, type MailFolder } from '../../../shared/mail/folder.ts';
import { folderCounts } from '../../mail/imap/imap-values.ts';
import type { ArchiveFolderEntry } from '../store/archive-folder-entry.ts';

/** Converts a stored folder to the form that the server's folder list has. */
export function archivedFolder(entry: ArchiveFolderEntry): MailFolder {
  const { mailboxId: _mailboxId, methodEpoch: _epoch, messages, total, unread, ...folder } = entry;
  if (messages === undefined) return { ...folder, ...folderCounts(total, unread) };
  // Earlier versions stored 0 if the server had given no number.
  return { ...folder, ...folderCounts(messages || undefined, unread || undefined) };
}

export function archivedInboxUnread(catalog: readonly ArchiveFolderEntry[]): number | null {
  const inbox = catalog.find(({ path }) => isInbox(path));
  return (inbox && archivedFolder(inbox).unread) ?? null;
}
