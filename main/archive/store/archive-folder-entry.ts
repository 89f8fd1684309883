import type { MailFolder } from '../../../shared/mail/folder.ts';

/** One folder of an account's stored list. */
export type ArchiveFolderEntry = MailFolder & {
  /** The mailbox that the list was read from, as `mailboxIdentity` names it. */
  mailboxId: string;
  /** Only when the sign-in method has changed before. */
  methodEpoch?: number;
  /** What earlier versions stored for `total`. Here and in their `unread`, 0 means that the server told no number. */
  messages?: number;
};
