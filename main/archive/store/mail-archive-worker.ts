import type { MailArchiveStatus } from '../../../shared/archive/operations.ts';
import type { MessageRef } from '../../../shared/mail/message.ts';
import type { FolderJob } from '../../changes/mail-mutation.ts';

/** Downloads mail in the background: `mail-archive-sync.ts` over IMAP, `gmail-archive-sync.ts` through Gmail's API. */
export type MailArchiveWorker = {
  /** Begins with the first step at once. */
  start(): void;
  /** Resolves when the running step has ended. No further step runs. */
  stop(): Promise<void>;
  /** Makes the jobs of all accounts, of one account or of one folder due now. */
  wake(
    accountId?: string,
    folder?: string,
    options?: { invalidate?: boolean; retryFailures?: boolean },
  ): void;
  status(): Promise<MailArchiveStatus>;
  /** Forgets the account for good and deletes its archive. */
  removeAccount(accountId: string): Promise<void>;
  pauseChanged(paused: boolean): void;
  /** Ignores the account's stored folder list until it has been read again. `change` is what the server has changed. */
  invalidateFolderCatalog(accountId: string, change?: FolderJob): void;
  /** Returns the folder changes that the server has carried out since the stored folder list was read, oldest first. */
  changesSinceCatalog?(accountId: string): readonly FolderJob[];
  isFolderCatalogInvalidated(accountId: string): boolean;
  /** Returns true if the stored folder list and folder states are recent enough for counts and whole conversations. */
  hasFreshFolderCatalog(accountId: string): boolean;
  /** Returns when the stored folder list was requested; undefined if that was before the program started. */
  folderCatalogAskedAt?(accountId: string): number | undefined;
  /** Downloads a message again whose damaged copy was deleted. Without this method, a later audit finds the gap. */
  downloadAgain?(ref: Pick<MessageRef, 'accountId' | 'folder' | 'uid'>): void;
};
