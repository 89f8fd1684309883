import type { Readable } from 'node:stream';
import type { MessageStructureObject, SearchObject } from 'imapflow';
import type { MailProviderKey } from '../../../shared/accounts/presets.ts';
import type { ImapSettings } from '../mail-connection.ts';
import type { ListedVersion } from '../mail-provider.ts';
import { fetchListed, readContent } from './damaged-letters.ts';
import { folderView } from './folder-view.ts';
import { ImapConnection } from './imap-connection.ts';
import { confirmed, mapped } from './imap-failure.ts';
import { type FetchedMessage, type FetchItems, fetchMessages } from './imap-fetch.ts';
import { folderStatus, listFolders } from './imap-folder-list.ts';
import { moveMessages, removeMessages } from './imap-move.ts';
import { searchReadable } from './imap-search.ts';
import { atom, type ImapSession, messageSet } from './library/imap-session.ts';

export type { FetchedMessage, FetchItems };
export type BodyStructure = MessageStructureObject;
export type ImapSearch = SearchObject;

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

/** The time limit for the server's reply to LOGOUT. All work is done by then. */
const LOGOUT_TIMEOUT_MS = 2_000;
/** A new connection takes less time than this. */
const ANSWER_TIMEOUT_MS = 5_000;
const DOWNLOAD_PIECE_BYTES = 64 * 1024;

export function createImapClient(settings: ImapSettings, provider: MailProviderKey): ImapClient {
  const connection = new ImapConnection(settings, provider);
  const inFolder = () => connection.sessionInFolder();

  async function fetch(command: 'FETCH' | 'UID FETCH', range: string, items: FetchItems) {
    if (items.headers || items.bodyParts) return fetchListed(inFolder, command, range, items);
    const ask = (current: ImapSession) => fetchMessages(current, command, range, items);
    return items.source ? readContent(inFolder, ask) : ask(connection.session);
  }

  /** Returns whether the work succeeded in time. Otherwise the connection is closed. */
  async function succeedsIn(timeoutMs: number, work: () => Promise<unknown>): Promise<boolean> {
    const timer = setTimeout(() => connection.close(), timeoutMs);
    try {
      return (await work()) !== false;
    } catch {
      return false;
    } finally {
      clearTimeout(timer);
    }
  }

  async function changeFlags(uids: readonly number[], item: string, flags: string[]) {
    await connection.session.execute('UID STORE', [messageSet(uids), atom(item), flags.map(atom)]);
  }

  async function changeLabels(uids: readonly number[], item: string, labels: readonly string[]) {
    // Gmail's own labels start with a backslash, like flags.
    const names = labels.map((label) => (label.startsWith('\\') ? atom(label) : label));
    await connection.session.execute('UID STORE', [messageSet(uids), atom(item), names]);
  }

  const client: ImapClient = {
    get mailbox() {
      return connection.mailbox;
    },
    get isOpen() {
      return connection.session.usable;
    },
    get movesExactly() {
      return connection.session.canMoveExactly;
    },
    get copiesToMove() {
      return !connection.session.canMove;
    },
    get canSendLiterals() {
      return connection.session.canSendLiterals;
    },
    connect: () => connection.open(),
    close: () => connection.close(),
    async logout() {
      await succeedsIn(LOGOUT_TIMEOUT_MS, async () => {
        if (connection.session.usable) await connection.session.logout();
      });
      connection.close();
    },
    leaveFolder: () => succeedsIn(ANSWER_TIMEOUT_MS, () => connection.leaveFolder()),
    answers: () => succeedsIn(ANSWER_TIMEOUT_MS, () => connection.session.execute('NOOP', [])),

    view: (folder) => folderView(client, connection.session, folder),

    listFolders: ({ counts = false } = {}) => listFolders(connection.session, counts),
    namespace: () => mapped(connection.session.readNamespace()),
    unseenCount: async (path) => (await folderStatus(connection.session, path)).unread,
    createFolder: async (path) => (await confirmed(connection.session.mailboxCreate(path))).created,
    async renameFolder(path, newPath) {
      await confirmed(connection.session.mailboxRename(path, newPath));
    },
    async deleteFolder(path) {
      await confirmed(connection.session.mailboxDelete(path));
    },

    openMailbox: (path, { readOnly = false } = {}) => connection.openFolder(path, readOnly),
    search: (criteria) => searchReadable(connection.session, criteria),
    async searchIn(path, criteria) {
      await connection.openFolder(path, true);
      return client.search(criteria);
    },
    fetch(uids, items) {
      return fetch('UID FETCH', typeof uids === 'string' ? uids : messageSet(uids).value, items);
    },
    fetchBySequence: (range, items) => fetch('FETCH', range, items),
    async download(uid) {
      const options = { uid: true, chunkSize: DOWNLOAD_PIECE_BYTES };
      const { content, meta } = await readContent(inFolder, (current) =>
        mapped(current.download(uid, undefined, options)),
      );
      return content && { content, expectedSize: meta?.expectedSize };
    },
    addFlags: (uids, flags) => changeFlags(uids, '+FLAGS.SILENT', flags),
    removeFlags: (uids, flags) => changeFlags(uids, '-FLAGS.SILENT', flags),
    addLabels(uids, labels) {
      // Gmail sets these two by itself.
      const given = labels.filter((label) => label !== '\\Sent' && label !== '\\Draft');
      return changeLabels(uids, '+X-GM-LABELS', given);
    },
    removeLabels: (uids, labels) => changeLabels(uids, '-X-GM-LABELS', labels),
    move: (...move) => moveMessages(connection.session, ...move),
    remove: (uids) => removeMessages(connection.session, uids),
    async append(path, message, flags) {
      await confirmed(connection.session.append(path, message, flags));
    },
    onExpunge(listener) {
      const { session } = connection;
      session.on('expunge', listener);
      return () => session.off('expunge', listener);
    },
  };
  return client;
}
