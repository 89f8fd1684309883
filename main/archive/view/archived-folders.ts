import { isInbox, type MailFolder } from '../../../shared/mail/folder.ts';
import { folderCounts } from '../../mail/imap/imap-values.ts';
import type { ArchiveFolderEntry } from '../store/archive-folder-entry.ts';

/** A stored folder as the server's own list would show it. */
export function archivedFolder(entry: ArchiveFolderEntry): MailFolder {
  const { mailboxId: _mailboxId, methodEpoch: _epoch, messages, total, unread, ...folder } = entry;
  if (messages === undefined) return { ...folder, ...folderCounts(total, unread) };
  // Earlier versions stored 0 for a number that the server had not told.
  return { ...folder, ...folderCounts(messages || undefined, unread || undefined) };
}

export function archivedInboxUnread(catalog: readonly ArchiveFolderEntry[]): number | null {
  const inbox = catalog.find(({ path }) => isInbox(path));
  return (inbox && archivedFolder(inbox).unread) ?? null;
}
