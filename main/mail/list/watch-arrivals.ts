import type { MailAccount } from '../../../shared/accounts/account.ts';
import { isInbox } from '../../../shared/mail/folder.ts';
import type { InboxPosition, MailAccess } from '../access/mail-access.ts';

/** The source of the news. `count` only means that the inbox should be checked. */
type Finder = 'list' | 'notices' | 'archive' | 'count';
export type OnArrival = (accountId: string, finder: Finder) => void;
type Inbox = { uidValidity: string | undefined; newest: number; unread: number };

/**
 * Observes all results, so that new mail found by one feature is reported to the others at once. The message list,
 * the notifications and the archive check inboxes at different times.
 */
export function watchArrivals(mail: MailAccess, onArrival: OnArrival): MailAccess {
  const inboxes = new Map<string, Inbox>();

  function inboxOf({ id }: MailAccount): Inbox {
    const inbox = inboxes.get(id) ?? { uidValidity: undefined, newest: 0, unread: Infinity };
    inboxes.set(id, inbox);
    return inbox;
  }

  function noteNewest(account: MailAccount, { uid, uidValidity }: Partial<InboxPosition>, finder: Finder) {
    if (uid === undefined || uidValidity === undefined) return;
    const inbox = inboxOf(account);
    // For a new folder or one with a new UIDVALIDITY, no message counts as new.
    const isNew = inbox.uidValidity === uidValidity && uid > inbox.newest;
    if (inbox.uidValidity !== uidValidity) Object.assign(inbox, { uidValidity, newest: uid });
    if (!isNew) return;
    inbox.newest = uid;
    onArrival(account.id, finder);
  }

  function noteUnread(account: MailAccount, count: number | null | undefined) {
    if (typeof count !== 'number') return;
    const inbox = inboxOf(account);
    const hasMore = count > inbox.unread;
    inbox.unread = count;
    if (hasMore) onArrival(account.id, 'count');
  }

  return {
    ...mail,
    async listMessages(account, ...rest) {
      const page = await mail.listMessages(account, ...rest);
      for (const message of page.messages) if (isInbox(message.folder)) noteNewest(account, message, 'list');
      noteUnread(account, page.inboxUnread);
      return page;
    },
    async inboxNotificationPage(account, ...rest) {
      const page = await mail.inboxNotificationPage(account, ...rest);
      noteNewest(account, page.head, 'notices');
      return page;
    },
    withArchiveMailbox: (account, path, operation, ...rest) =>
      mail.withArchiveMailbox(
        account,
        path,
        (window) => {
          const { headUid: uid, uidValidity } = window;
          if (isInbox(path)) noteNewest(account, { uid, uidValidity }, 'archive');
          return operation(window);
        },
        ...rest,
      ),
    async listFolders(account, ...rest) {
      const folders = await mail.listFolders(account, ...rest);
      noteUnread(account, folders.find(({ path }) => isInbox(path))?.unread);
      return folders;
    },
    async getInboxUnreadCount(account) {
      const count = await mail.getInboxUnreadCount(account);
      noteUnread(account, count);
      return count;
    },
  };
}
