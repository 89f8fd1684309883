import type { MailArchiveStatus } from '../../../shared/archive/operations.ts';
import type { MessageRef } from '../../../shared/mail/message.ts';

/** Downloads mail in the background: `mail-archive-sync.ts` over IMAP, `gmail-archive-sync.ts` from Gmail's own interface. */
export type MailArchiveWorker = {
  /** Runs the first step at once. */
  start(): void;
  /** Settles when the running step has ended; nothing runs afterwards. */
  stop(): Promise<void>;
  /** Makes the jobs of all accounts, of one account or of one of its folders due now. */
  wake(
    accountId?: string,
    folder?: string,
    options?: { invalidate?: boolean; retryFailures?: boolean },
  ): void;
  status(): Promise<MailArchiveStatus>;
  /** Forgets the account for good and deletes its archive. */
  removeAccount(accountId: string): Promise<void>;
  pauseChanged(paused: boolean): void;
  /** The stored folder list of the account is not trusted until it has been read anew. */
  invalidateFolderCatalog(accountId: string): void;
  isFolderCatalogInvalidated(accountId: string): boolean;
  /** Whether the stored folder list and folder states are recent enough for counts and whole conversations. */
  hasFreshFolderCatalog(accountId: string): boolean;
  /** When the server was asked for the stored folder list; undefined when the last run of the program did it. */
  folderCatalogAskedAt?(accountId: string): number | undefined;
  /** The copy of a message was damaged and is gone. Where this is missing, an audit finds out later. */
  downloadAgain?(ref: Pick<MessageRef, 'accountId' | 'folder' | 'uid'>): void;
};
