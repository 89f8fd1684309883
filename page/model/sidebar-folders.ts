import type { MailFolder } from '../../shared/mail/folder.ts';
import { memoizeLast } from '../kit/memoize.ts';
import type { WorkspaceState } from '../workspace/workspace-state.ts';
import type { WorkspaceView } from '../workspace/workspace-view.ts';
import { DEFAULT_FOLDERS, resolveDefaultFolders, sameFolderPath } from './standard-folders.ts';

const collator = new Intl.Collator('ru', { numeric: true });

/** An account's folders as the tree shows them: standard ones first, under their Russian names. */
export const sidebarFolders = memoizeLast(
  (folders: readonly MailFolder[], inboxUnread: number | undefined): MailFolder[] => {
    const standard = new Map([...resolveDefaultFolders(folders)].map(([id, { path }]) => [path, id]));
    const rankOf = ({ path, specialUse }: MailFolder) => {
      const id = standard.get(path) ?? (specialUse === '\\Drafts' ? 'drafts' : undefined);
      const rank = DEFAULT_FOLDERS.findIndex((folder) => folder.id === id);
      return rank < 0 ? DEFAULT_FOLDERS.length : rank;
    };
    const ranked = folders.map((folder) => ({ folder, rank: rankOf(folder) }));
    ranked.sort((a, b) => a.rank - b.rank || collator.compare(a.folder.path, b.folder.path));
    return ranked.map(({ folder, rank }) => {
      const standardFolder = DEFAULT_FOLDERS[rank];
      const label = standardFolder?.id === 'drafts' ? 'Черновики на сервере' : standardFolder?.label;
      const unread = sameFolderPath(folder.path, 'INBOX') ? (inboxUnread ?? folder.unread) : folder.unread;
      return {
        ...folder,
        name: label ?? folder.name,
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
