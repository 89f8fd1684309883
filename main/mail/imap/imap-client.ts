import type { Readable } from 'node:stream';
import type { FetchMessageObject, MessageStructureObject, SearchObject } from 'imapflow';
import type { ListedVersion } from '../access/mail-access.ts';

export type FetchedMessage = FetchMessageObject;
export type BodyStructure = MessageStructureObject;
export type ImapSearch = SearchObject;

export type Piece = { start?: number; maxLength: number };

/** The requested data. The UID is always included, as is the server's permanent message id, if it has one. */
export type FetchItems = {
  uid?: true;
  flags?: boolean;
  internalDate?: boolean;
  size?: boolean;
  bodyStructure?: boolean;
  /** Labels other than the open folder's own. Only Gmail has them. */
  labels?: boolean;
  source?: true | Piece;
  /** The beginning of these header fields, in the letter's order. */
  headers?: { fields: readonly string[]; maxLength: number };
  bodyParts?: readonly (Piece & { key: string })[];
  /** Returns only messages changed after this value of the server's change counter. */
  changedSince?: string;
};

export type ImapFolder = {
  path: string;
  name: string;
  /** Empty for top-level folders. */
  parentPath: string;
  /** Absent if the server reported none, empty for a flat hierarchy. */
  delimiter?: string;
  flags: ReadonlySet<string>;
  specialUse?: string;
  /** 'extension' if the server marked the folder, 'name' if its name was recognised. */
  specialUseSource?: 'extension' | 'name';
  total?: number;
  unread?: number;
  version?: ListedVersion;
};

export type Namespace = { prefix: string; delimiter?: string };

/** The selected folder. `exists` is updated while it is open. */
export type OpenMailbox = {
  path: string;
  exists: number;
  uidNext?: number;
  /** A decimal text that increases with every change of a message. Absent if the server has no change counter. */
  highestModseq?: string;
  /** A decimal text; empty if the server gave none. */
  uidValidity: string;
};

/** The new UIDs of messages after a COPY or MOVE, as far as the server reports them. */
export type CopiedUids = { uidValidity: string; uids: ReadonlyMap<number, number> };

/**
 * One connection to an IMAP server. Commands run one after another. Methods reject when the server refuses the
 * command: `refusalOf` distinguishes that from temporary failures, and `serverResponseCode` contains the
 * server's response code, such as "NONEXISTENT".
 */
export type ImapClient = {
  /** The folder that was opened last. */
  readonly mailbox: OpenMailbox | undefined;
  /** Whether the connection is signed in and neither side has closed it. */
  readonly isOpen: boolean;
  /** False if the server can only expunge all deleted messages of a folder at once. */
  readonly movesExactly: boolean;
  /** Whether the server has no MOVE, so that messages are copied and then removed. */
  readonly copiesToMove: boolean;
  /** Whether non-ASCII search words can be sent with the command. Otherwise each one costs another round trip. */
  readonly canSendLiterals: boolean;
  connect(): Promise<void>;
  /** Waits briefly for the server, then closes. Never rejects. */
  logout(): Promise<void>;
  close(): void;

  /** Resets the connection to its state after the sign-in. Returns false if it can't be used again. Never rejects. */
  leaveFolder(): Promise<boolean>;
  /** Whether the server still answers. Never rejects. */
  answers(): Promise<boolean>;

  /**
   * Creates a view for requests about many folders at once. While views are in use, the connection itself has no open
   * folder. A view's answers are reliable only if it is still open afterwards. A folder whose version is known is
   * opened with its first request.
   */
  view(folder?: ImapFolder): ImapClient;

  /** All folders in the server's order. With `counts: 'included'`, only counts that the server sends with the list. */
  listFolders(options?: { counts?: boolean | 'included' }): Promise<ImapFolder[]>;
  /** The user's own namespace. */
  namespace(): Promise<Namespace>;
  unseenCount(path: string): Promise<number | undefined>;
  /** The UID of the next letter that comes into the folder, or an earlier one. */
  nextUid(path: string): Promise<{ uid: number; uidValidity: string }>;
  /** Returns false if the folder already existed. */
  createFolder(path: string): Promise<boolean>;
  renameFolder(path: string, newPath: string): Promise<void>;
  deleteFolder(path: string): Promise<void>;

  openMailbox(path: string, options?: { readOnly?: boolean }): Promise<OpenMailbox>;
  /** Returns UIDs in ascending order. */
  search(criteria: ImapSearch): Promise<number[]>;
  /** Opens a folder for reading and searches it. Returns UIDs in ascending order. */
  searchIn(path: string, criteria: ImapSearch): Promise<number[]>;
  /** Fetches by UID, from a list or a range such as "5:9". Deleted messages are left out. Never marks messages as read. */
  fetch(uids: readonly number[] | string, items: FetchItems): Promise<FetchedMessage[]>;
  fetchBySequence(range: string, items: FetchItems): Promise<FetchedMessage[]>;
  /** The raw message as a stream; undefined if it no longer exists. */
  download(uid: number): Promise<{ content: Readable; expectedSize: number | undefined } | undefined>;
  addFlags(uids: readonly number[], flags: string[]): Promise<void>;
  removeFlags(uids: readonly number[], flags: string[]): Promise<void>;
  /** Adds labels, in the form returned by `fetch`, to messages of the open folder. */
  addLabels(uids: readonly number[], labels: readonly string[]): Promise<void>;
  removeLabels(uids: readonly number[], labels: readonly string[]): Promise<void>;
  /**
   * Moves exactly these messages. If it fails, they are all still in their old folder.
   */
  move(uids: readonly number[], destination: string): Promise<CopiedUids>;
  /** Removes exactly these messages of the open folder. Not every server that can move supports this. */
  remove(uids: readonly number[]): Promise<void>;
  append(path: string, message: Uint8Array, flags: string[]): Promise<void>;
  /** Calls the listener for every message removed from the open folder. Returns a function that stops it. */
  onExpunge(listener: () => void): () => void;
};
