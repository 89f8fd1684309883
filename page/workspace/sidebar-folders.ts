import type { MailFolder } from '../../shared/mail/folder.ts';
import { memoizeLast } from '../kit/memoize.ts';
import { DEFAULT_FOLDERS, resolveDefaultFolders, sameFolderPath } from '../messages/standard-folders.ts';
import type { WorkspaceState } from './workspace-state.ts';
import type { WorkspaceView } from './workspace-view.ts';

/** A folder under the name that the page shows for it; the server's own name stays for renaming. */
export type SidebarFolder = MailFolder & { serverName: string };

/** An account's folders as the tree shows them: standard ones under their Russian names. */
export const sidebarFolders = memoizeLast(
  (folders: readonly MailFolder[], inboxUnread: number | undefined): SidebarFolder[] => {
    const standardIds = new Map([...resolveDefaultFolders(folders)].map(([id, { path }]) => [path, id]));
    return folders.map((folder) => {
      const label = DEFAULT_FOLDERS.find(({ id }) => id === standardIds.get(folder.path))?.label;
      const drafts = folder.specialUse === '\\Drafts' ? 'Черновики на сервере' : undefined;
      const unread = sameFolderPath(folder.path, 'INBOX') ? (inboxUnread ?? folder.unread) : folder.unread;
      return {
        ...folder,
        serverName: folder.name,
        name: label ?? drafts ?? folder.name,
        ...(unread !== undefined && { unread }),
      };
    });
  },
);

/** Unread messages in the inboxes of the view; 0 while one of them isn't known. */
export function inboxUnreadTotal(state: WorkspaceState, { accountsInView }: WorkspaceView): number {
  if (state.demo) {
    const { accountId } = state.scope;
    return state.demoMessages.filter(
      (message) =>
        message.folder === 'INBOX' && !message.read && (!accountId || message.accountId === accountId),
    ).length;
  }
  const counts = accountsInView.map(({ id }) => state.inboxUnread[id]);
  return counts.includes(undefined) ? 0 : counts.reduce<number>((sum, count) => sum + (count ?? 0), 0);
}
