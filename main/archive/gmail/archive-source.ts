import type { Readable } from 'node:stream';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { MailFolder } from '../../../shared/mail/folder.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';

/** A folder from the catalog. Its path may change, its label id doesn't. */
export type GmailArchiveFolder = { path: string; labelId: string };

export type GmailArchiveCatalog = {
  /** Read before the folders, so that changes during a scan are in the history after it. */
  historyId: string;
  /** The `uidValidity` of all messages, in every folder. */
  epoch: string;
  labels: (MailFolder & GmailArchiveFolder)[];
};

export type GmailArchivePage = { messages: MessageSummary[]; nextPageToken: string | null };

export type GmailChangesPage = {
  /** The distinct Gmail ids of all changed messages. */
  ids: string[];
  historyId: string;
  nextPageToken: string | null;
};

export type GmailMessageInspection = {
  id: string;
  /** Absent if the message was never listed and is in none of the folders. */
  uid?: number;
  /** One summary for each folder that contains the message. */
  messages: MessageSummary[];
};

/**
 * Gmail's interface for the archive's downloader, implemented by `main/gmail/archive-feed.ts`. An expired position fails with
 * `GMAIL_HISTORY_EXPIRED` or `GMAIL_ARCHIVE_PAGE_EXPIRED`, a rate limit with `GMAIL_API_RATE` and the time of the
 * next attempt in `retryAt`.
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
  /** The present folders of up to 100 messages, one entry per id in the order of the request. */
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
