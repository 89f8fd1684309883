import type { Readable } from 'node:stream';
import type { MailAccount, PublicMailAccount } from '../../shared/accounts/account.ts';
import type { DeliveryResult, DraftContent } from '../../shared/compose/draft.ts';
import type { FormattedMessage } from '../../shared/mail/document.ts';
import type { FlagChanges } from '../../shared/mail/flag-changes.ts';
import type { FolderPathChange, MailFolder } from '../../shared/mail/folder.ts';
import type { ListPosition, MailActionKind } from '../../shared/mail/listing.ts';
import type {
  EncodedAttachment,
  MessageRef,
  MessageSummary,
  MutationSummary,
  ObservedMessage,
  ThreadListing,
} from '../../shared/mail/message.ts';
import type { KnownLetters } from './known-letter.ts';

/** A message of the account that is handed in beside it. */
export type AccountMessageRef = {
  folder: string;
  uid: number;
  uidValidity?: string;
  methodEpoch?: number;
  /** Take `folder` as a path even when it reads like a role ("sent"). */
  exactFolder?: boolean;
};

/** What a list looks for. One that shows every message looks for nothing. */
export type MailSearch = {
  query?: string;
  unreadOnly?: boolean;
  starredOnly?: boolean;
  /** Exactly this address, in lower case. */
  exactSender?: string;
  /** A piece of the sender's name or address. */
  from?: string;
  since?: Date;
  before?: Date;
  attachmentsOnly?: boolean;
};
/** What every list can be asked for. */
export type ListedMessages = {
  search?: MailSearch;
  /** Without the beginnings of letters, unless a text is looked for. */
  headersOnly?: boolean;
  /** Also counts the unread messages of the inbox. */
  inboxStatus?: boolean;
};
type NextPage = { position: ListPosition; verifyMessages?: undefined; gmailHistoryId?: undefined };
/** Of a list that was shown before it also tells what became of its messages. */
type FirstPage = {
  position?: undefined;
  verifyMessages?: MessageRef[] | undefined;
  /** Up to where a connected Gmail inbox is known; null when it is listed for the first time. */
  gmailHistoryId?: string | null;
};
/** Asks for a page of one folder. */
export type ListingOptions = ListedMessages &
  (FirstPage | NextPage) & {
    folder?: string;
    exactFolder?: boolean;
    limit?: number;
  };
/** Asks for a page of every folder. */
export type AcrossFoldersOptions = ListedMessages & {
  /** Where the folders that were listed before go on. Null: the folder is finished. */
  positions: ReadonlyMap<string, ListPosition | null>;
  verifyMessages?: MessageRef[];
  /** A message of a Gmail mailbox is listed in each folder that it is in. */
  groupByFolder?: boolean;
};

/** One page of one folder, newest first. */
export type MessagePage = {
  messages: MessageSummary[];
  /** The page after this one; null when the folder has no older message. */
  next?: ListPosition | null | undefined;
  /** The position belonged to another UIDVALIDITY: the listing began again at the newest message. */
  reset?: boolean;
  inboxUnread?: number | null;
  /** What became of messages that were listed before. */
  observed?: ObservedMessage[];
  cached?: boolean;
  offline?: boolean;
  /** Why the server could not be asked, where the user has to know. */
  error?: unknown;
  gmailHistoryId?: string;
  /** Only what has changed in the inbox since the history that was named. */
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
  /** Why the server could not be asked, where the user has to know. */
  error?: unknown;
};

export type BatchInput = {
  folder: string;
  uids: number[];
  uidValidity?: string;
  methodEpoch?: number;
  action: MailActionKind;
  destination?: string;
  /** The change was begun before, and nobody knows how far it came. */
  mayBeDone?: boolean;
  /** Labels that the moved letters get as well, by UID. */
  formerLabels?: ReadonlyMap<number, readonly string[]>;
  /** Which letters are meant. When a number belongs to another one by now, nothing is changed. */
  letters?: KnownLetters;
  /** Another computer of the same person may be doing the same at this moment. */
  othersDoIt?: true;
};
/** Takes a moved message back: the message `uid` in `folder`, moved to `destination`. */
export type UndoMove = {
  sourceUid: number;
  uid: number;
  folder: string;
  uidValidity: string;
  destination: string;
  summary?: MutationSummary;
  /** What else the letter had before the move, where folders are labels. */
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

/** What is given to send. The content of its attachments is the sender's, who clears it afterwards. */
export type OutgoingMessage = Pick<DraftContent, 'to' | 'subject'> &
  Partial<DraftContent> & {
    attachments?: OutgoingAttachment[];
    /** Names the letter in its Message-ID. What the Sent folder has under this id doesn't leave again. */
    onceAs?: string;
    /** Nobody is there to be asked: without a look into that folder it doesn't leave. */
    isUnattended?: true;
  };
export type OutgoingAttachment = { filename: string; contentType?: string; content: Buffer };

/** A letter as it has left, for the Sent folder. */
export type SentCopy = {
  messageId: string;
  source: Buffer;
  /** The provider mostly files one by itself, some seconds after it has taken the letter. */
  mayComeByItself?: true;
};
/** `copy` is there when the provider does not file it by itself. */
export type Delivery = DeliveryResult & { copy?: SentCopy };

export type InboxPosition = { uid: number; uidValidity: string };
export type InboxNotificationPage = {
  position: InboxPosition;
  head: InboxPosition;
  messages: MessageSummary[];
};

export type ArchiveSummary = MessageSummary & { flags: string[]; references: string[]; inReplyTo: string };
export type FlagRecord = { uid: number; flags: string[]; read: boolean; starred: boolean };

/** How a folder was at some time. While both numbers stay, nothing in it has changed. */
export type FolderVersion = { modseq: string; exists: number };
export type ListedVersion = FolderVersion & { uidValidity: string; headUid: number };
/** With its version where the server tells it beside the counts. */
export type ListedFolder = MailFolder & { version?: ListedVersion };
type FolderChanges = FolderVersion & {
  /** The marks of the messages that were changed or have arrived since. It says nothing of those that are gone. */
  since(modseq: string): Promise<FlagRecord[]>;
};

type FolderMarks = {
  exists: number;
  /** The unread and the starred messages of a range, which are few beside all that it holds. */
  of(first: number, last: number): Promise<{ unread: number[]; starred: number[] }>;
};

/** One pass over one folder for the archive downloader. Its operations are awaited one at a time. */
export type ArchiveMailboxWindow = {
  uidValidity: string;
  headUid: number;
  /** Where the server counts the changes of a folder. */
  changes?: FolderChanges;
  /** Where it doesn't. */
  marks?: FolderMarks;
  /** Whether somebody else waits for this connection, because the server allows no other. */
  isAwaited?(): boolean;
  bounds(): Promise<{ first: number; last: number }>;
  list(first: number, last: number, options?: { splitFetch?: boolean }): Promise<ArchiveSummary[]>;
  listFlags(first: number, last: number): Promise<FlagRecord[]>;
  nearestUid(first: number, last: number, older: boolean): Promise<number>;
  /** The whole sources of the small ones among these listed messages, by UID, for the price of one question. */
  fetchSmall?(rows: readonly ArchiveSummary[]): Promise<ReadonlyMap<number, Buffer>>;
  download<Result>(
    uid: number,
    consume: (source: Readable, expectedSize: number) => Promise<Result>,
    options?: {
      summary?: ArchiveSummary;
      /** The consumer may be called once more, when the first source was not what the server had announced. */
      canRepeat?: boolean;
    },
  ): Promise<Result>;
};

/** Takes the rename of a folder back when what had to follow it has failed. */
export type FolderRestorer = {
  restoreMailFolderPath(account: MailAccount, input: { path: string; target: string }): Promise<void>;
};

/**
 * Every mail operation of one account, whatever serves it. The stored account always comes first. `mail-service.ts`,
 * `gmail.ts` and `gateway-mail.ts` do the work; `mailbox-route.ts` has the way there.
 */
export type MailProvider = {
  testConnection(
    account: MailAccount,
    accessToken?: string,
    signal?: AbortSignal,
  ): Promise<{ ok: true; account?: PublicMailAccount }>;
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
  /** The signal gives up only while the server has nothing of the letter. */
  sendMessage(account: MailAccount, message: OutgoingMessage, signal?: AbortSignal): Promise<Delivery>;
  /** Once, however often it is asked for. */
  fileSentCopy(account: MailAccount, copy: SentCopy): Promise<void>;
  updateFlags(
    account: MailAccount,
    input: AccountMessageRef & FlagChanges & Pick<BatchInput, 'letters'>,
    signal?: AbortSignal,
  ): Promise<{ ok: true }>;
  moveMessage(
    account: MailAccount,
    input: AccountMessageRef & { action?: string; destination?: string; exactDestination?: boolean },
  ): Promise<{ ok: true; destination: string }>;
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
