import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import type { DownloadJob } from '../download/download-scheduler.ts';
import type { MailArchive, RawLetter } from '../store/mail-archive.ts';
import type { GmailArchiveCatalog, GmailArchiveSource } from './archive-source.ts';

/** The pending download of one mailbox. To retry failed letters, the whole mailbox is compared again. */
export type GmailArchiveJob = DownloadJob & {
  /** True if the next step continues the last one. */
  isUnderWay: boolean;
  failures: number;
  /** Set once the UIDs in the copy have been compared with Gmail's since the program started. */
  areUidsChecked?: boolean;
  /** The letter at which the last steps failed. */
  obstacle?: { id: string; tries: number };
};

/** The dependencies of one download step. */
export type GmailStep = {
  /** Rejects changes if the account has changed since the step began. */
  archive: MailArchive;
  mail: GmailArchiveSource;
  account: MailAccount;
  job: GmailArchiveJob;
  signal: AbortSignal;
  /** Returns the letter from an older copy of the mailbox; null if it must be downloaded from Gmail. */
  find?: ((listed: MessageSummary) => Promise<RawLetter | null>) | undefined;
  getCatalog: () => Promise<GmailArchiveCatalog>;
  /** Returns true if the folders have changed since they were read. */
  isCatalogInvalidated: () => boolean;
  /** Resolves when no request of the user is waiting for a mail server. */
  myTurn: () => Promise<void>;
  onChange: () => void;
};
