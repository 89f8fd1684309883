import type { Readable } from 'node:stream';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { DeliveryResult, DraftContent } from '../../../shared/compose/draft.ts';
import type { FormattedMessage } from '../../../shared/mail/document.ts';
import type { FlagChanges } from '../../../shared/mail/flag-changes.ts';
import type { FolderPathChange, MailFolder } from '../../../shared/mail/folder.ts';
import type { ListPosition, MailActionKind } from '../../../shared/mail/listing.ts';
import type {
  EncodedAttachment,
  MessageRef,
  MessageSummary,
  MutationSummary,
  ObservedMessage,
  ThreadListing,
} from '../../../shared/mail/message.ts';
import type { ConnectionCheck } from '../../accounts/sign-in/connection-check.ts';

/** A message reference without the account, which is passed separately. */
export type AccountMessageRef = {
  folder: string;
  uid: number;
  uidValidity?: string;
  methodEpoch?: number;
  /** Treat `folder` as a path even if it looks like a role ("sent"). */
  exactFolder?: boolean;
};

/** Search criteria. If all are missing, every message matches. */
export type MailSearch = {
  query?: string;
  unreadOnly?: boolean;
  starredOnly?: boolean;
  exactSender?: string;
  /** A part of the sender's name or address. */
  from?: string;
  since?: Date;
  before?: Date;
  attachmentsOnly?: boolean;
};
export type ListedMessages = {
  search?: MailSearch;
  /** Leaves out previews, unless the list searches for a text. */
  headersOnly?: boolean;
  /** Also returns the number of unread messages in the inbox. */
  inboxStatus?: boolean;
};
type NextPage = { position: ListPosition; verifyMessages?: undefined; gmailHistoryId?: undefined };
/** Can also check messages that were listed earlier. */
type FirstPage = {
  position?: undefined;
  verifyMessages?: MessageRef[] | undefined;
  /** The history id up to which a connected Gmail inbox is known; null for its first list. */
  gmailHistoryId?: string | null;
};
export type ListingOptions = ListedMessages &
  (FirstPage | NextPage) & {
    folder?: string;
    exactFolder?: boolean;
    limit?: number;
  };
export type AcrossFoldersOptions = ListedMessages & {
  /** The positions where listed folders continue. Null means that the folder is finished. */
  positions: ReadonlyMap<string, ListPosition | null>;
  verifyMessages?: MessageRef[];
  /** Lists a Gmail message in each folder that contains it. */
  groupByFolder?: boolean;
};

/** One page of one folder, newest first. */
export type MessagePage = {
  messages: MessageSummary[];
  /** The position of the next page; null if there are no older messages. */
  next?: ListPosition | null | undefined;
  /** Set if the position had another UIDVALIDITY and the list started again at the newest message. */
  reset?: boolean;
  inboxUnread?: number | null;
  /** The present state of messages that were listed earlier. */
  observed?: ObservedMessage[];
  cached?: boolean;
  offline?: boolean;
  /** Why the server couldn't be reached, if the user has to know. */
  error?: unknown;
  gmailHistoryId?: string;
  /** Set if the page contains only the changes since the requested history id. */
  gmailHistoryDelta?: boolean;
};
export type FolderPage = {
  path: string;
  position: ListPosition | null | undefined;
  page?: MessagePage;
  error?: unknown;
};
export type FolderPages = {
  pages: FolderPage[];
  inboxUnread: number | null;
  cached?: boolean;
  offline?: boolean;
  /** Why the server couldn't be reached, if the user has to know. */
  error?: unknown;
};

/**
 * What is being copied on a server without MOVE: of the letters to move, those with UIDs up to `last`. In the target folder,
 * their copies have UIDs from `uid` on.
 */
export type Copying = { last: number; uid: number; uidValidity: string };
export type BatchInput = {
  folder: string;
  uids: number[];
  uidValidity?: string;
  methodEpoch?: number;
  action: MailActionKind;
  destination?: string;
  /** Set if an earlier attempt may have been interrupted before it had removed the originals. */
  copying?: Copying;
  /** Called before letters are copied. */
  noteCopying?: (from: Copying) => Promise<void>;
  /** Additional labels for the moved letters, by UID. */
  formerLabels?: ReadonlyMap<number, readonly string[]>;
  /** Set if another computer of the same user may be making the same change. */
  othersDoIt?: true;
};
/** Undoes a move: moves the message `uid` in `folder` to `destination`. */
export type UndoMove = {
  sourceUid: number;
  uid: number;
  folder: string;
  uidValidity: string;
  destination: string;
  summary?: MutationSummary;
  /** The letter's other labels before the move, if the provider uses labels. */
  labels?: string[];
};
export type BatchResult = {
  applied: number[];
  missing?: number[];
  moved?: boolean;
  destination?: string;
  undo: UndoMove[];
  changes?: FlagChanges;
};

/** A letter to send. The sender clears the content of the attachments afterwards. */
export type OutgoingMessage = Pick<DraftContent, 'to' | 'subject'> &
  Partial<DraftContent> & {
    attachments?: OutgoingAttachment[];
    /** Determines the Message-ID. If the Sent folder already contains this id, the letter isn't sent again. */
    onceAs?: string;
    /** Set if the user can't be asked. Then the letter is sent only after the Sent folder has been checked. */
    isUnattended?: true;
  };
export type OutgoingAttachment = { filename: string; contentType?: string; content: Buffer };

export type SentCopy = {
  messageId: string;
  source: Buffer;
  /** Set if the provider usually stores a copy by itself, some seconds after sending. */
  mayComeByItself?: true;
};
/** `copy` is set if the provider doesn't store one by itself. */
export type Delivery = DeliveryResult & { copy?: SentCopy };

export type InboxPosition = { uid: number; uidValidity: string };
export type InboxNotificationPage = {
  position: InboxPosition;
  head: InboxPosition;
  messages: MessageSummary[];
};

export type ArchiveSummary = MessageSummary & { flags: string[]; references: string[]; inReplyTo: string };
export type FlagRecord = { uid: number; flags: string[]; read: boolean; starred: boolean };

/** The state of a folder. While both numbers stay the same, nothing in it has changed. */
export type FolderVersion = { modseq: string; exists: number };
export type ListedVersion = FolderVersion & { uidValidity: string; headUid: number };
/** Includes the version if the server returns it with the counts. */
export type ListedFolder = MailFolder & { version?: ListedVersion };
type FolderChanges = FolderVersion & {
  /** The flags of messages that were changed or have arrived since then. Deleted messages aren't reported. */
  since(modseq: string): Promise<FlagRecord[]>;
};

type FolderMarks = {
  exists: number;
  /** The unread and starred messages of a range, usually a small part of it. */
  of(first: number, last: number): Promise<{ unread: number[]; starred: number[] }>;
};

/** One pass over a folder for the archive download. Its operations must be awaited one at a time. */
export type ArchiveMailboxWindow = {
  uidValidity: string;
  headUid: number;
  /** Set if the server has a change counter. */
  changes?: FolderChanges;
  /** Set if the server has no change counter. */
  marks?: FolderMarks;
  /** Whether another request is waiting for this connection because the server allows no more. */
  isAwaited?(): boolean;
  bounds(): Promise<{ first: number; last: number }>;
  list(first: number, last: number, options?: { splitFetch?: boolean }): Promise<ArchiveSummary[]>;
  listFlags(first: number, last: number): Promise<FlagRecord[]>;
  nearestUid(first: number, last: number, older: boolean): Promise<number>;
  /** The complete sources of the small messages among these, by UID, fetched with one request. */
  fetchSmall?(rows: readonly ArchiveSummary[]): Promise<ReadonlyMap<number, Buffer>>;
  download<Result>(
    uid: number,
    consume: (source: Readable, expectedSize: number) => Promise<Result>,
    options?: {
      summary?: ArchiveSummary;
      /** Whether the consumer may be called again if the first source didn't match the announced size. */
      canRepeat?: boolean;
    },
  ): Promise<Result>;
};

/**
 * All mail operations of an account, regardless of the connection. The stored account is always the first argument.
 * `mail-service.ts`, `gmail.ts` and `gateway-mail.ts` implement it; `mailbox-route.ts` selects one of them.
 */
export type MailAccess = ConnectionCheck & {
  listFolders(account: MailAccount, signal?: AbortSignal): Promise<ListedFolder[]>;
  getInboxUnreadCount(account: MailAccount): Promise<number | null>;
  createMailFolder(
    account: MailAccount,
    input: { parentPath?: string; name: string },
  ): Promise<{ path: string }>;
  renameMailFolder(account: MailAccount, input: { path: string; name: string }): Promise<FolderPathChange>;
  moveMailFolder(
    account: MailAccount,
    input: { path: string; parentPath?: string },
  ): Promise<FolderPathChange>;
  deleteMailFolder(account: MailAccount, input: { path: string }): Promise<void>;
  listMessages(account: MailAccount, options: ListingOptions, signal?: AbortSignal): Promise<MessagePage>;
  listAcrossFolders(
    account: MailAccount,
    options: AcrossFoldersOptions,
    signal?: AbortSignal,
  ): Promise<FolderPages>;
  readMessage(
    account: MailAccount,
    ref: AccountMessageRef & { markRead?: boolean },
  ): Promise<FormattedMessage>;
  listThread(account: MailAccount, ref: AccountMessageRef): Promise<ThreadListing>;
  readAttachments(
    account: MailAccount,
    ref: AccountMessageRef & { attachmentBundle?: boolean },
    indices: number[],
    signal?: AbortSignal,
  ): Promise<EncodedAttachment[]>;
  readAttachment(
    account: MailAccount,
    ref: AccountMessageRef & { index: number },
  ): Promise<Omit<EncodedAttachment, 'size'>>;
  withRawMessages(
    account: MailAccount,
    refs: MessageRef[],
    consume: (source: Readable, size: number, ref: MessageRef) => Promise<void>,
  ): Promise<void>;
  /** The signal cancels sending only until the server has received a part of the letter. */
  sendMessage(account: MailAccount, message: OutgoingMessage, signal?: AbortSignal): Promise<Delivery>;
  /** Idempotent: repeated calls store only one copy. */
  fileSentCopy(account: MailAccount, copy: SentCopy): Promise<void>;
  updateFlags(
    account: MailAccount,
    input: AccountMessageRef & FlagChanges,
    signal?: AbortSignal,
  ): Promise<{ ok: true }>;
  batchMessages(account: MailAccount, input: BatchInput, signal?: AbortSignal): Promise<BatchResult>;
  inboxNotificationPage(
    account: MailAccount,
    position?: InboxPosition,
    options?: { includeRead?: boolean; signal?: AbortSignal },
  ): Promise<InboxNotificationPage>;
  resolveMailReminder(
    account: MailAccount,
    ref: { folder: string; uid: number; uidValidity: string },
    signal?: AbortSignal,
  ): Promise<Required<Pick<MessageRef, 'accountId' | 'folder' | 'uid' | 'uidValidity'>>>;
  withArchiveMailbox<Result>(
    account: MailAccount,
    path: string,
    operation: (window: ArchiveMailboxWindow) => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result>;
};
