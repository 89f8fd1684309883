import type { Readable } from 'node:stream';
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';

/** A folder as the catalog named it. The label stays the same while the folder's path may change. */
export type GmailArchiveFolder = { path: string; labelId: string };

export type GmailArchiveCatalog = {
  /** From before the folders were read: whatever happens during a scan is in the history after it. */
  historyId: string;
  /** The `uidValidity` of all messages, whatever folder they are in. */
  epoch: string;
  labels: (MailFolder & GmailArchiveFolder)[];
};

export type GmailArchivePage = { messages: MessageSummary[]; nextPageToken: string | null };

export type GmailChangesPage = {
  /** The Gmail ids of all messages that something has happened to, each once. */
  ids: string[];
  /** The newest history id of the mailbox. */
  historyId: string;
  nextPageToken: string | null;
};

export type GmailMessageInspection = {
  id: string;
  /** Absent for a message that was never listed and is in none of the folders. */
  uid?: number;
  /** The message once for each of the folders that it is in. */
  messages: MessageSummary[];
};

/**
 * Gmail as the archive's downloader sees it: `archive-feed.ts`. A position that Gmail no longer knows fails with
 * `GMAIL_HISTORY_EXPIRED` or `GMAIL_ARCHIVE_PAGE_EXPIRED`, a limit with `GMAIL_API_RATE` and the next try in `retryAt`.
 */
export type GmailArchiveSource = {
  archiveCatalog(account: MailAccount, signal?: AbortSignal): Promise<GmailArchiveCatalog>;
  /** One page of a folder, newest first. */
  archivePage(
    account: MailAccount,
    request: { folder: GmailArchiveFolder; pageToken?: string | null; limit?: number },
    signal?: AbortSignal,
  ): Promise<GmailArchivePage>;
  archiveChanges(
    account: MailAccount,
    request: { startHistoryId: string; pageToken?: string | null },
    signal?: AbortSignal,
  ): Promise<GmailChangesPage>;
  /** Where up to 100 messages are now, one entry for each id in the order of the request. */
  archiveInspect(
    account: MailAccount,
    request: { ids: readonly string[]; labels: readonly GmailArchiveFolder[] },
    signal?: AbortSignal,
  ): Promise<GmailMessageInspection[]>;
  archiveRaw(
    account: MailAccount,
    message: MessageSummary,
    signal?: AbortSignal,
  ): Promise<{ stream: Readable; size: number }>;
};
