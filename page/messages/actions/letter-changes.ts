import { isInbox, type MailFolder } from '../../../shared/mail/folder.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import type { WorkspaceBase } from '../../workspace/workspace-base.ts';
import type { MessageFeed } from '../feed/message-feed.ts';

type CountedLetter = Pick<MessageSummary, 'accountId' | 'folder' | 'read'>;
/** A letter before and after a change. `to` is missing if the letter is gone. */
export type LetterChange = { from: CountedLetter; to?: CountedLetter };

export type ShowChanges = ReturnType<typeof createShowChanges>;

/** Applies changes of letters to the list and to all counts, without a request. */
export function createShowChanges({ get, set }: WorkspaceBase, feed: MessageFeed) {
  return (
    transform: (messages: MessageSummary[]) => MessageSummary[],
    changes: readonly LetterChange[],
  ): void => {
    const countsOf = countChanges(changes);
    feed.update(transform, (accountId) => countsOf(accountId, 'INBOX').unread);
    const { folderList } = get();
    if (!folderList) return;
    const folders = folderList.folders.map((folder) =>
      recounted(folder, countsOf(folderList.accountId, folder.path)),
    );
    const isSame = folders.every((folder, index) => folder === folderList.folders[index]);
    if (!isSame) set({ folderList: { ...folderList, folders } });
  };
}

type Counts = { total: number; unread: number };
const NO_CHANGE: Counts = { total: 0, unread: 0 };

/** Returns how much each folder's counts change. */
function countChanges(changes: readonly LetterChange[]): (accountId: string, path: string) => Counts {
  const counts = new Map<string, Counts>();
  const keyOf = (accountId: string, path: string) => `${accountId} ${isInbox(path) ? 'INBOX' : path}`;
  const count = ({ accountId, folder, read }: CountedLetter, change: 1 | -1) => {
    const key = keyOf(accountId, folder);
    const { total, unread } = counts.get(key) ?? NO_CHANGE;
    counts.set(key, { total: total + change, unread: unread + (read ? 0 : change) });
  };
  for (const { from, to } of changes) {
    count(from, -1);
    if (to) count(to, 1);
  }
  return (accountId, path) => counts.get(keyOf(accountId, path)) ?? NO_CHANGE;
}

function recounted(folder: MailFolder, change: Counts): MailFolder {
  const { total, unread, specialUse } = folder;
  // Gmail's folder with all letters keeps its count when letters move between folders.
  if (specialUse === '\\All' || (change.total === 0 && change.unread === 0)) return folder;
  return {
    ...folder,
    ...(total !== undefined && { total: Math.max(0, total + change.total) }),
    ...(unread !== undefined && { unread: Math.max(0, unread + change.unread) }),
  };
}
