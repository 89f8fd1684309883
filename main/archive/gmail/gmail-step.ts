import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import type { GmailArchiveCatalog, GmailArchiveSource } from '../../gmail/archive-source.ts';
import type { DownloadJob } from '../download/download-scheduler.ts';
import type { MailArchive, RawLetter } from '../store/mail-archive.ts';

/** What there is to do for one mailbox. To try its failures again, the whole mailbox is compared anew. */
export type GmailArchiveJob = DownloadJob & {
  /** The next step goes on with what the last one began. */
  isUnderWay: boolean;
  /** Steps that have failed one after another. */
  failures: number;
  /** The letter that has stopped the last steps. */
  obstacle?: { id: string; tries: number };
};

/** One piece of work on the copy of one mailbox. */
export type GmailStep = {
  /** Takes in nothing once the account is another one than at the beginning. */
  archive: MailArchive;
  mail: GmailArchiveSource;
  account: MailAccount;
  job: GmailArchiveJob;
  signal: AbortSignal;
  /** The letter from another copy of the same mailbox; null when only Gmail has it. */
  find?: ((listed: MessageSummary) => Promise<RawLetter | null>) | undefined;
  getCatalog: () => Promise<GmailArchiveCatalog>;
  /** Something has changed the folders. */
  isCatalogInvalidated: () => boolean;
  /** Settles when the user waits for no mail server. */
  myTurn: () => Promise<void>;
  onChange: () => void;
};
