import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { isInbox, type MailFolder } from '../../shared/mail/folder.ts';
import { roleNamed, STANDARD_FOLDERS } from '../../shared/mail/folder-roles.ts';
import { mailboxKey } from '../accounts/mailbox-identity.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { MailMutationJob } from './mail-mutation.ts';

/** The folders that every connected Gmail mailbox has. */
const GMAIL_FOLDERS = ['INBOX', ...STANDARD_FOLDERS].map(
  (path): MailFolder => ({
    path,
    name: path,
    specialUse: roleNamed(path) ?? null,
    delimiter: '/',
    selectable: true,
    protected: true,
    canCreateChild: false,
  }),
);

/** Keeps the confirmed folders in memory; the profile has those of mailboxes with queued changes. */
export function createFolderCatalogs() {
  const remembered = new Map<string, MailFolder[]>();
  /** When the folders were requested from the server, by `Date.now()`. */
  const askedAt = new Map<string, number>();
  const inboxUnread = new Map<string, number>();

  function stored(profile: ProfileDocument, account: MailAccount): MailFolder[] | undefined {
    const catalog = profile.mailFolderCatalogs?.[account.id];
    return catalog?.key === mailboxKey(account) ? catalog.folders : undefined;
  }

  function confirmed(profile: ProfileDocument, account: MailAccount): MailFolder[] {
    const known = remembered.get(mailboxKey(account)) ?? stored(profile, account);
    return known ?? (isManagedGmail(account) ? GMAIL_FOLDERS : []);
  }

  return {
    has: (account: MailAccount) => remembered.has(mailboxKey(account)),
    remember(account: MailAccount, folders: MailFolder[], asked = 0): void {
      remembered.set(mailboxKey(account), folders);
      askedAt.set(mailboxKey(account), asked);
    },
    /** Returns true if the folders were requested after the server had carried out this change. */
    isNewerThan: (account: MailAccount, { appliedAt }: MailMutationJob) =>
      appliedAt !== undefined && appliedAt < (askedAt.get(mailboxKey(account)) ?? 0),
    confirmed,
    /** Returns the server's latest unread count of the inbox. The folder list may be older. */
    inboxUnread(profile: ProfileDocument, account: MailAccount): number | undefined {
      const inbox = confirmed(profile, account).find(({ path }) => isInbox(path));
      return inboxUnread.get(mailboxKey(account)) ?? inbox?.unread;
    },
    rememberInboxUnread(account: MailAccount, unread: number): void {
      inboxUnread.set(mailboxKey(account), Math.max(0, unread));
    },
    store(profile: ProfileDocument, account: MailAccount, folders: MailFolder[]): void {
      profile.mailFolderCatalogs = {
        ...profile.mailFolderCatalogs,
        [account.id]: { key: mailboxKey(account), folders },
      };
    },
    recall(profile: ProfileDocument, account: MailAccount): void {
      const folders = stored(profile, account);
      if (folders) remembered.set(mailboxKey(account), folders);
    },
  };
}
export type FolderCatalogs = ReturnType<typeof createFolderCatalogs>;
