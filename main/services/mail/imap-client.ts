import type { Readable } from 'node:stream';
import type { FetchMessageObject, FetchQueryObject, MessageStructureObject, SearchObject } from 'imapflow';

export type FetchItems = FetchQueryObject;
export type FetchedMessage = FetchMessageObject;
export type BodyStructure = MessageStructureObject;
export type SearchCriteria = SearchObject;

/** One folder of a LIST answer. */
export type ImapFolder = {
  path: string;
  name: string;
  /** Empty at the top. */
  parentPath: string;
  /** Absent when the server reported none, empty for a flat hierarchy. */
  delimiter?: string;
  flags: ReadonlySet<string>;
  specialUse?: string;
  /** 'extension' when the server itself marked the folder, 'name' when its name was recognised. */
  specialUseSource?: 'extension' | 'name';
  total?: number;
  unread?: number;
};

export type Namespace = { prefix: string; delimiter?: string };

/** The selected folder. `exists` follows what the server reports while it is open. */
export type OpenMailbox = {
  path: string;
  exists: number;
  uidNext?: number;
  /** Decimal text; empty when the server gave none. */
  uidValidity: string;
};

/** Where the messages of a COPY or MOVE went, as far as the server tells. */
export type CopiedUids = { uidValidity: string; uids: ReadonlyMap<number, number> };

/**
 * One connection to an IMAP server. Commands run one after another.
 *
 * Every method rejects when the server refuses the command; `isServerRefusal` tells that from a lost
 * connection. `serverResponseCode` of the failure holds the server's response code, such as "NONEXISTENT".
 */
export type ImapClient = {
  /** The folder opened last. */
  readonly mailbox: OpenMailbox | undefined;
  /** False when the server can only remove every deleted message of a folder at once. */
  readonly movesExactly: boolean;
  connect(): Promise<void>;
  /** Waits only a moment for the server, then closes. Never fails. */
  logout(): Promise<void>;
  close(): void;

  /** Every folder in the server's own order. */
  listFolders(options?: { counts?: boolean }): Promise<ImapFolder[]>;
  /** The user's own namespace. */
  namespace(): Promise<Namespace>;
  unseenCount(path: string): Promise<number | undefined>;
  /** False when the folder existed already. */
  createFolder(path: string): Promise<boolean>;
  renameFolder(path: string, newPath: string): Promise<void>;
  deleteFolder(path: string): Promise<void>;

  openMailbox(path: string, options?: { readOnly?: boolean }): Promise<OpenMailbox>;
  /** UIDs, ascending. */
  search(criteria: SearchCriteria): Promise<number[]>;
  /** By UID: a list or a range such as "5:9". Messages that are gone are left out. Never marks as read. */
  fetch(uids: readonly number[] | string, items: FetchItems): Promise<FetchedMessage[]>;
  fetchBySequence(range: string, items: FetchItems): Promise<FetchedMessage[]>;
  /** The raw message in pieces; undefined when it is gone. */
  download(uid: number): Promise<{ content: Readable; expectedSize: number | undefined } | undefined>;
  addFlags(uids: readonly number[], flags: string[]): Promise<void>;
  removeFlags(uids: readonly number[], flags: string[]): Promise<void>;
  /** Moves exactly these messages. When it fails, they are still where they were. */
  move(uids: readonly number[], destination: string): Promise<CopiedUids>;
  append(path: string, message: Uint8Array, flags: string[]): Promise<void>;
  /** Calls back for every message that left the open folder. Returns the function that ends it. */
  onExpunge(listener: () => void): () => void;
};
