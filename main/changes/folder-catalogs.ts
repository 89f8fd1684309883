import type { MailAccount } from '../../shared/accounts/account.ts';
import { isInbox, type MailFolder } from '../../shared/mail/folder.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { hasStableUids, mailboxKey } from './mailbox-binding.ts';

/** What a connected Gmail mailbox always has. */
const GMAIL_FOLDERS = [
  ['INBOX', null],
  ['Sent', '\\Sent'],
  ['Archive', '\\Archive'],
  ['Trash', '\\Trash'],
  ['Junk', '\\Junk'],
  ['Drafts', '\\Drafts'],
].map(
  ([path, specialUse]): MailFolder => ({
    path: String(path),
    name: String(path),
    specialUse: specialUse ?? null,
    delimiter: '/',
    selectable: true,
    protected: true,
    canCreateChild: false,
  }),
);

/**
 * The folders of every mailbox as they were last confirmed. Kept in memory; the profile holds those of mailboxes with
 * queued changes.
 */
export function createFolderCatalogs() {
  const remembered = new Map<string, MailFolder[]>();

  function stored(document: ProfileDocument, account: MailAccount): MailFolder[] | undefined {
    const catalog = document.mailFolderCatalogs?.[account.id];
    return catalog?.key === mailboxKey(account) ? catalog.folders : undefined;
  }

  function updateInboxUnread(account: MailAccount, update: (unread: number) => number): void {
    const key = mailboxKey(account);
    const folders = remembered.get(key)?.map((folder) => {
      if (!isInbox(folder.path) || folder.unread === undefined) return folder;
      return { ...folder, unread: Math.max(0, update(folder.unread)) };
    });
    if (folders) remembered.set(key, folders);
  }

  return {
    has: (account: MailAccount) => remembered.has(mailboxKey(account)),
    /** `keepsUnread`: the inbox's count is uncertain just now, and the one that is known stays. */
    remember(account: MailAccount, folders: MailFolder[], { keepsUnread = false } = {}): void {
      const key = mailboxKey(account);
      const unread = remembered.get(key)?.find(({ path }) => isInbox(path))?.unread;
      remembered.set(key, folders);
      if (keepsUnread && unread !== undefined) updateInboxUnread(account, () => unread);
    },
    /** Keeps the inbox's count as fresh as it is known, for the time when the server can't be asked. */
    updateInboxUnread,
    confirmed(document: ProfileDocument, account: MailAccount): MailFolder[] {
      const known = remembered.get(mailboxKey(account)) ?? stored(document, account);
      return known ?? (hasStableUids(account) ? GMAIL_FOLDERS : []);
    },
    store(document: ProfileDocument, account: MailAccount, folders: MailFolder[]): void {
      document.mailFolderCatalogs = {
        ...document.mailFolderCatalogs,
        [account.id]: { key: mailboxKey(account), folders },
      };
    },
    /** Takes over what the profile holds now. */
    recall(document: ProfileDocument, account: MailAccount): void {
      const folders = stored(document, account);
      if (folders) remembered.set(mailboxKey(account), folders);
    },
  };
}
export type FolderCatalogs = ReturnType<typeof createFolderCatalogs>;
