import { isInbox, type MailFolder } from '../../shared/mail/folder.ts';
import { memoizeLast } from '../kit/state/memoize.ts';
import { DEFAULT_FOLDERS, resolveDefaultFolders } from './standard-folders.ts';

/** The folders of an account for the tree, with Russian names for the standard ones. */
export const sidebarFolders = memoizeLast(
  (folders: readonly MailFolder[], inboxUnread: number | undefined): MailFolder[] => {
    const standard = new Map([...resolveDefaultFolders(folders)].map(([id, { path }]) => [path, id]));
    return folders.map((folder) => {
      const { path, specialUse } = folder;
      const label =
        DEFAULT_FOLDERS.find(({ id }) => id === standard.get(path))?.label ??
        (specialUse === '\\Drafts' ? 'Черновики на сервере' : folder.name);
      const unread = isInbox(path) ? (inboxUnread ?? folder.unread) : folder.unread;
      return { ...folder, name: label, ...(unread !== undefined && { unread }) };
    });
  },
);

/** Unread messages in the inboxes of the selected accounts, or 0 while one of the counts is unknown. */
export function inboxUnreadTotal(
  { inboxUnread }: { inboxUnread: Record<string, number> },
  { accountsInScope }: { accountsInScope: readonly { id: string }[] },
): number {
  const counts = accountsInScope.map(({ id }) => inboxUnread[id]);
  return counts.includes(undefined) ? 0 : counts.reduce<number>((sum, count) => sum + (count ?? 0), 0);
}
