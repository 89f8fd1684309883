import type { Readable } from 'node:stream';
import type { MessageRef, MessageSummary } from '../../../shared/mail/message.ts';
import type { ArchiveFolderEntry } from './archive-folder-entry.ts';
import type { ArchiveFolderState } from './archive-folder-state.ts';

/** The disk space that stored mail always leaves free. */
export const MIN_FREE_BYTES = 512 * 1024 * 1024;

/** Names a stored message. An absent UIDVALIDITY and an empty one are the same. */
export type ArchivedRef = Pick<MessageRef, 'accountId' | 'folder' | 'uid'> & {
  uidValidity?: string | undefined;
};
/** At most 64 KiB, held in memory as a whole. Its summary names its place. */
export type SmallLetter = { summary: MessageSummary; content: Uint8Array };
/** Fields to lay over a stored summary; an absent one keeps its value. */
export type SummaryChanges = Partial<MessageSummary>;
/** What the server showed of a message: a whole summary, or only its flags. */
export type SeenMessage = SummaryChanges & { uid: number };

export type ArchivePageOptions = {
  /** Only messages older than this one. */
  beforeUid?: number | null | undefined;
  /** The date of the message at `beforeUid`, for the archive that is ordered by date. */
  beforeDate?: string | null | undefined;
  /** From 1 to 100; 60 when absent. */
  limit?: number | undefined;
  /** A search: messages that can't have its words may be left out, and most are. */
  query?: string | undefined;
  /**
   * Only messages that it accepts. It gets the summary that the page will hold, so what it adds there, such as a search
   * snippet, reaches the caller and is never stored.
   */
  matches?: ((summary: MessageSummary) => boolean | Promise<boolean>) | undefined;
};
export type ArchivePage = { messages: MessageSummary[]; hasMore: boolean; dateOrdered?: true };

/** A folder version whose messages may count as members of a conversation. */
export type ThreadScope = {
  path: string;
  uidValidity?: string | undefined;
  /** Counts only for messages of this very folder. */
  isolated?: boolean | undefined;
};
/** `partial`: there may be more members than were found. */
export type ThreadCount = { count: number; partial: boolean };
/** `partial`: there may be more of them. */
export type LinkedMessages = { messages: MessageSummary[]; partial: boolean };

export type ArchiveStorageUsage = {
  totalBytes: number;
  freeBytes: number | null;
  /** Only accounts with stored messages. */
  byAccount: Record<string, number>;
};

/** A letter as its server sent it. */
export type RawLetter = { stream: Readable; size: number };

/**
 * The encrypted copy of downloaded mail on this computer, as `create-mail-archive.ts` makes it. It opens at its first use. A
 * caller can tell its failures apart by their codes, which all begin with ARCHIVE_.
 */
export type MailArchive = {
  ensureAvailable(): Promise<void>;
  /** Answers also while the archive is not open; null when the file system doesn't tell. */
  freeSpaceBytes(): Promise<number | null>;
  storageUsage(): Promise<ArchiveStorageUsage>;

  getFolders(accountId: string): Promise<ArchiveFolderEntry[] | null>;
  replaceFolders(accountId: string, folders: readonly ArchiveFolderEntry[]): Promise<void>;
  /** The `mailboxId` of every folder state of the account. */
  folderMailboxIds(accountId: string): Promise<(string | undefined)[]>;
  getFolder(accountId: string, path: string): Promise<ArchiveFolderState | null>;
  /** Those of many folders for the price of one question. A damaged one counts as none. */
  getFolderStates(accountId: string, paths: readonly string[]): Promise<(ArchiveFolderState | null)[]>;
  setFolder(accountId: string, path: string, state: ArchiveFolderState): Promise<void>;
  /** Any JSON value that a download needs to go on where it was. */
  getSyncCheckpoint(accountId: string): Promise<unknown>;
  setSyncCheckpoint(accountId: string, checkpoint: unknown): Promise<void>;

  /** Which of the messages are there with their files. */
  areStored(refs: readonly ArchivedRef[]): Promise<boolean[]>;
  /**
   * Stores a message whole or not at all; false when it was there already. The source is destroyed in every case.
   * Without enough room it fails with ARCHIVE_DISK_LOW and, where it is known, `requiredFreeBytes`.
   */
  put(
    ref: ArchivedRef,
    summary: MessageSummary,
    source: Readable,
    options?: { expectedSize?: number | undefined; signal?: AbortSignal | undefined },
  ): Promise<boolean>;
  /**
   * Stores letters in almost the time of one, each whole or not at all, and adds the previews that are missing. They
   * take the place of what is stored of them. It settles when all of them have ended.
   */
  putAll(letters: readonly SmallLetter[], options?: { signal?: AbortSignal | undefined }): Promise<void>;
  /** Changes the summaries of the messages or, without changes, deletes them. True when anything was different. */
  applyMessageChanges(refs: readonly ArchivedRef[], changes?: SummaryChanges): Promise<boolean>;
  patch(ref: ArchivedRef, changes: SummaryChanges): Promise<boolean>;
  remove(ref: ArchivedRef): Promise<boolean>;
  /**
   * Makes the stored range agree with what the server showed of it: deletes the rest, changes what differs and adds
   * nothing. Gives the number of messages deleted or changed, and the UIDs of those that were deleted only because
   * their records were damaged.
   */
  reconcile(
    accountId: string,
    path: string,
    uidValidity: string | undefined,
    firstUid: number,
    lastUid: number,
    seen: readonly SeenMessage[],
  ): Promise<{ changes: number; damaged: number[] }>;

  /** Notes up to 1000 messages that the full scan `scan` has seen. */
  markScanSeen(
    accountId: string,
    path: string,
    uidValidity: string | undefined,
    scan: string,
    refs: readonly { uid: number }[],
  ): Promise<void>;
  /** Deletes what the full scan has not seen and gives the number of messages. */
  pruneUnseen(
    accountId: string,
    path: string,
    uidValidity: string | undefined,
    scan: string,
  ): Promise<number>;
  /** Deletes the folder's messages of every other UIDVALIDITY. */
  pruneEpochs(accountId: string, path: string, uidValidity: string | undefined): Promise<number>;
  removeFolder(accountId: string, path: string): Promise<number>;
  removeAccount(accountId: string): Promise<number>;
  /** Deletes the unreadable archive that this one has replaced. Nobody can tell whose mail is in it. */
  removeUnreadable(): Promise<void>;

  /** A page of one folder, newest first. */
  listPage(
    accountId: string,
    path: string,
    uidValidity: string | undefined,
    options?: ArchivePageOptions,
  ): Promise<ArchivePage>;
  get(ref: ArchivedRef): Promise<MessageSummary | null>;
  /** The message as the server sent it. A stream that fails has to count as a failure of the whole message. */
  openRaw(ref: ArchivedRef): Promise<Readable | null>;
  openRawWithSize(ref: ArchivedRef): Promise<RawLetter | null>;
  /**
   * Looks for the words of `query` in the texts of messages: the surroundings of the first match, or the empty text.
   * Null for a message that is not stored or can't be read.
   */
  searchTexts(refs: readonly ArchivedRef[], query: string): Promise<(string | null)[]>;
  /**
   * How many messages the conversations of listed messages have. One without links has no entry. `ready` is called
   * when a later question can be answered better.
   */
  findThreadCounts<Anchor extends MessageSummary>(
    accountId: string,
    anchors: readonly Anchor[],
    scopes: readonly ThreadScope[],
    ready?: () => void,
  ): Promise<Map<Anchor, ThreadCount>>;
  /** The messages of these folder versions that name one of the ids as their own, their parent's or a reference. */
  findLinked(
    accountId: string,
    ids: readonly string[],
    scopes: readonly ThreadScope[],
  ): Promise<LinkedMessages>;
  /** What is stored of one letter in all folders of the account, by the lasting id that its server gives it. */
  findCopies(accountId: string, emailId: string): Promise<MessageSummary[]>;
  /** The number of the account's stored messages. */
  count(accountId: string): Promise<number>;
  /** Cancels what runs and settles when the archive is closed. Everything but `freeSpaceBytes` fails from then on. */
  close(): Promise<void>;
};
