import type { Readable } from 'node:stream';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import type { ArchiveFolderEntry } from './archive-folder-entry.ts';
import type { ArchiveFolderState } from './archive-folder-state.ts';
import type { ArchivedRef } from './archive-keys.ts';
import type { KnownFields } from './index/letter-copies.ts';

/** The free disk space that stored mail never uses. */
export const MIN_FREE_BYTES = 512 * 1024 * 1024;

/** A letter of at most 64 KiB, held in memory. Its summary says where it belongs. */
export type SmallLetter = {
  summary: MessageSummary;
  content: Uint8Array;
  /** The stream that the content was read from, if the archive has it in another folder. */
  source?: Readable | undefined;
};
/** Fields to change in a stored summary. Missing fields keep their values. */
export type SummaryChanges = Partial<MessageSummary>;
/** A message as the server reported it: a whole summary, or only its flags. */
export type SeenMessage = SummaryChanges & { uid: number };

export type ArchivePageOptions = {
  beforeUid?: number | null | undefined;
  /** The date of the message at `beforeUid`. Needed when the archive is ordered by date. */
  beforeDate?: string | null | undefined;
  /** From 1 to 100; 60 when absent. */
  limit?: number | undefined;
  /** The words to search for. Most messages that can't contain them are skipped; `matches` decides about the others. */
  query?: string | undefined;
  /** Selects messages. Fields that it adds to the summary, such as a snippet, reach the caller but aren't stored. */
  matches?: ((summary: MessageSummary) => boolean | Promise<boolean>) | undefined;
};
export type ArchivePage = { messages: MessageSummary[]; hasMore: boolean; dateOrdered?: true };

/** A folder version whose messages may belong to a conversation. */
export type ThreadScope = {
  path: string;
  uidValidity?: string | undefined;
  /** If true, messages here only join conversations of messages in the same folder. */
  isolated?: boolean | undefined;
};
/** `partial`: the conversation may have more messages. */
export type ThreadCount = { count: number; partial: boolean };
/** `partial`: there may be more messages. */
export type LinkedMessages = { messages: MessageSummary[]; partial: boolean };

export type ArchiveStorageUsage = {
  totalBytes: number;
  freeBytes: number | null;
  /** The stored bytes of each account that has stored messages. */
  byAccount: Record<string, number>;
};

/** A letter exactly as the server sent it. */
export type RawLetter = { stream: Readable; size: number };

/** The encrypted local copy of mail. It opens at its first use, and its error codes begin with ARCHIVE_. */
export type MailArchive = {
  ensureAvailable(): Promise<void>;
  /** Works without opening the archive. Returns null if the file system doesn't report its free space. */
  freeSpaceBytes(): Promise<number | null>;
  storageUsage(): Promise<ArchiveStorageUsage>;

  getFolders(accountId: string): Promise<ArchiveFolderEntry[] | null>;
  replaceFolders(accountId: string, folders: readonly ArchiveFolderEntry[]): Promise<void>;
  /** Returns the `mailboxId` of each folder state of the account. */
  folderMailboxIds(accountId: string): Promise<(string | undefined)[]>;
  getFolder(accountId: string, path: string): Promise<ArchiveFolderState | null>;
  /** Returns the states of many folders in one call; null for a missing or damaged state. */
  getFolderStates(accountId: string, paths: readonly string[]): Promise<(ArchiveFolderState | null)[]>;
  setFolder(accountId: string, path: string, state: ArchiveFolderState): Promise<void>;
  /** Returns the JSON value that a download stored to continue from. */
  getSyncCheckpoint(accountId: string): Promise<unknown>;
  setSyncCheckpoint(accountId: string, checkpoint: unknown): Promise<void>;

  /** Returns for each message whether it is stored and its file exists. */
  areStored(refs: readonly ArchivedRef[]): Promise<boolean[]>;
  /**
   * Stores a message, whole or not at all. Returns false if it was already stored. Always destroys the source.
   * Without enough disk space it fails with ARCHIVE_DISK_LOW and, if known, `requiredFreeBytes`.
   */
  put(
    ref: ArchivedRef,
    summary: MessageSummary,
    source: Readable,
    options?: { expectedSize?: number | undefined; signal?: AbortSignal | undefined },
  ): Promise<boolean>;
  /**
   * Stores many letters in about the time of one, each whole or not at all, and adds missing previews. They replace
   * copies that are already stored. Settles when all writes have ended.
   */
  putAll(letters: readonly SmallLetter[], options?: { signal?: AbortSignal | undefined }): Promise<void>;
  /** Changes summaries or, without `changes`, deletes the messages. Returns true if anything changed. */
  applyMessageChanges(refs: readonly ArchivedRef[], changes?: SummaryChanges): Promise<boolean>;
  patch(ref: ArchivedRef, changes: SummaryChanges): Promise<boolean>;
  remove(ref: ArchivedRef): Promise<boolean>;
  /**
   * Makes a stored range match the server: deletes missing messages and updates changed ones, but adds none. Returns
   * the number of changes and the UIDs of messages deleted because their records were damaged.
   */
  reconcile(
    accountId: string,
    path: string,
    uidValidity: string | undefined,
    firstUid: number,
    lastUid: number,
    seen: readonly SeenMessage[],
  ): Promise<{ changes: number; damaged: number[] }>;

  /** Marks up to 1000 messages as seen by the full scan `scan`. */
  markScanSeen(
    accountId: string,
    path: string,
    uidValidity: string | undefined,
    scan: string,
    refs: readonly { uid: number }[],
  ): Promise<void>;
  /** Deletes messages that the full scan has not seen. Returns their number. */
  pruneUnseen(
    accountId: string,
    path: string,
    uidValidity: string | undefined,
    scan: string,
  ): Promise<number>;
  /** Deletes the folder's messages of every other UIDVALIDITY. */
  pruneEpochs(accountId: string, path: string, uidValidity: string | undefined): Promise<number>;
  /** Deletes the copies of folders that the stored folder list no longer has. */
  removeUnlisted(accountId: string): Promise<number>;
  removeAccount(accountId: string): Promise<number>;
  /** Deletes the unreadable archive that this one has replaced, whichever accounts it belongs to. */
  removeUnreadable(): Promise<void>;

  listPage(
    accountId: string,
    path: string,
    uidValidity: string | undefined,
    options?: ArchivePageOptions,
  ): Promise<ArchivePage>;
  get(ref: ArchivedRef): Promise<MessageSummary | null>;
  /** Returns the message as the server sent it. If the stream fails, the caller must discard what it has read. */
  openRaw(ref: ArchivedRef): Promise<Readable | null>;
  openRawWithSize(ref: ArchivedRef): Promise<RawLetter | null>;
  /** Returns the text around each first match; empty without one, null for a missing or unreadable message. */
  searchTexts(refs: readonly ArchivedRef[], query: string): Promise<(string | null)[]>;
  /** Returns conversation sizes, without entries for unlinked messages. `ready`: better counts are available. */
  findThreadCounts<Anchor extends MessageSummary>(
    accountId: string,
    anchors: readonly Anchor[],
    scopes: readonly ThreadScope[],
    ready?: () => void,
  ): Promise<Map<Anchor, ThreadCount>>;
  /** Returns the messages in `scopes` that have one of the ids as their own id, their parent's or a reference. */
  findLinked(
    accountId: string,
    ids: readonly string[],
    scopes: readonly ThreadScope[],
  ): Promise<LinkedMessages>;
  /** Returns for each letter a stored copy, from any folder of the account or from before a new UIDVALIDITY. */
  findCopies(accountId: string, letters: readonly KnownFields[]): Promise<(MessageSummary | null)[]>;
  /** Returns the number of the account's stored messages. */
  count(accountId: string): Promise<number>;
  /** Cancels running work and closes the archive. Afterwards only `freeSpaceBytes` works. */
  close(): Promise<void>;
};
