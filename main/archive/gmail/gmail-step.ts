import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { GmailArchiveCatalog, GmailArchiveSource } from '../../gmail/archive-source.ts';
import type { MailArchive } from '../store/mail-archive.ts';

/** What there is to do for one mailbox, in memory only. */
export type GmailArchiveJob = {
  id: string;
  /** When the next step may run, by the clock of `performance.now`. */
  dueAt: number;
  /** Raised by everything that makes a running step out of date. */
  generation: number;
  /** The next step goes on with what the last one began. */
  isUnderWay: boolean;
  /** Steps that have failed one after another. */
  failures: number;
  /** What the user is told about the last step. */
  error?: string | undefined;
  /** When the folder list was read last without being out of date at once. */
  catalogAt?: number | undefined;
  /** The next step compares the whole mailbox anew, and so tries every failed letter again. */
  retryFailures: boolean;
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
  getCatalog: () => Promise<GmailArchiveCatalog>;
  /** Something has changed the folders. */
  isCatalogInvalidated: () => boolean;
  /** Settles when the user waits for no mail server. */
  myTurn: () => Promise<void>;
  onChange: () => void;
};
