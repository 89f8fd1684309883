import type { Readable } from 'node:stream';
import type { MessageStructureObject, SearchObject } from 'imapflow';
import type { MailProviderKey } from '../../../shared/accounts/account.ts';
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
import { fetchJoined } from './joined-headers.ts';
import { atom, type ImapSession, messageSet } from './library/imap-session.ts';

export type { FetchedMessage, FetchItems };
export type BodyStructure = MessageStructureObject;
export type ImapSearch = SearchObject;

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
  version?: ListedVersion;
};

export type Namespace = { prefix: string; delimiter?: string };

/** The selected folder. `exists` follows what the server reports while it is open. */
export type OpenMailbox = {
  path: string;
  exists: number;
  uidNext?: number;
  /** Decimal text that grows with every change of a message, where the server counts them. */
  highestModseq?: string;
  /** Decimal text; empty when the server gave none. */
  uidValidity: string;
};

/** Where the messages of a COPY or MOVE went, as far as the server tells. */
export type CopiedUids = { uidValidity: string; uids: ReadonlyMap<number, number> };

/**
 * One connection to an IMAP server. Commands run one after another.
 *
 * Every method rejects when the server refuses the command; `isServerRefusal` tells that from passing trouble, and
 * `serverResponseCode` of the failure holds the server's response code, such as "NONEXISTENT".
 */
export type ImapClient = {
  /** The folder opened last. */
  readonly mailbox: OpenMailbox | undefined;
  /** Signed in, and not closed by either side. */
  readonly isOpen: boolean;
  /** False when the server can only remove every deleted message of a folder at once. */
  readonly movesExactly: boolean;
  /** The server can't move, only copy and then remove. */
  readonly copiesToMove: boolean;
  /** Words with other letters than the English ones go out with their question. Otherwise the server asks for each. */
  readonly takesWords: boolean;
  connect(): Promise<void>;
  /** Waits only a moment for the server, then closes. Never fails. */
  logout(): Promise<void>;
  close(): void;

  /** Makes the connection as it was after the sign-in. False when it can't serve anybody else. Never fails. */
  leaveFolder(): Promise<boolean>;
  /** Whether the server still answers. Never fails. */
  answers(): Promise<boolean>;

  /**
   * For questions about many folders at once. While views are in use, the connection itself has no folder open. Whether one
   * is still open tells whether its answers can be relied on. A folder whose version is known is opened at its first question.
   */
  view(folder?: ImapFolder): ImapClient;

  /** Every folder in the server's own order; with `counts: 'told'` those counts that come along with the list. */
  listFolders(options?: { counts?: boolean | 'told' }): Promise<ImapFolder[]>;
  /** The user's own namespace. */
  namespace(): Promise<Namespace>;
  unseenCount(path: string): Promise<number | undefined>;
  /** False when the folder existed already. */
  createFolder(path: string): Promise<boolean>;
  renameFolder(path: string, newPath: string): Promise<void>;
  deleteFolder(path: string): Promise<void>;

  openMailbox(path: string, options?: { readOnly?: boolean }): Promise<OpenMailbox>;
  /** UIDs, ascending. */
  search(criteria: ImapSearch): Promise<number[]>;
  /** Searches a folder that it opens for reading. UIDs, ascending. */
  searchIn(path: string, criteria: ImapSearch): Promise<number[]>;
  /** By UID: a list or a range such as "5:9". Messages that are gone are left out. Never marks as read. */
  fetch(uids: readonly number[] | string, items: FetchItems): Promise<FetchedMessage[]>;
  fetchBySequence(range: string, items: FetchItems): Promise<FetchedMessage[]>;
  /** The raw message in pieces; undefined when it is gone. */
  download(uid: number): Promise<{ content: Readable; expectedSize: number | undefined } | undefined>;
  addFlags(uids: readonly number[], flags: string[]): Promise<void>;
  removeFlags(uids: readonly number[], flags: string[]): Promise<void>;
  /** Gives messages of the open folder labels, as `fetch` has told them. */
  addLabels(uids: readonly number[], labels: readonly string[]): Promise<void>;
  /**
   * Moves exactly these messages. When it fails, they are still where they were. `earlier` names those whose copies are
   * there already, on a server that copies to move.
   */
  move(uids: readonly number[], destination: string, earlier?: CopiedUids): Promise<CopiedUids>;
  /** Removes exactly these messages of the open folder. Not every server that moves can do that. */
  remove(uids: readonly number[]): Promise<void>;
  append(path: string, message: Uint8Array, flags: string[]): Promise<void>;
  /** Calls back for every message that left the open folder. Returns the function that ends it. */
  onExpunge(listener: () => void): () => void;
  /** Calls back when the other side ends the connection. Returns the function that ends it. */
  onHangUp(listener: () => void): () => void;
};

/** How long a server may take to say goodbye. The work is done by then. */
const LOGOUT_TIMEOUT_MS = 2_000;
/** Another connection is there sooner. */
const ANSWER_TIMEOUT_MS = 5_000;
const DOWNLOAD_PIECE_BYTES = 64 * 1024;

export function createImapClient(settings: ImapSettings, provider: MailProviderKey): ImapClient {
  const connection = new ImapConnection(settings, provider);
  const inFolder = () => connection.sessionInFolder();

  async function fetch(command: 'FETCH' | 'UID FETCH', range: string, items: FetchItems) {
    if (items.headers || items.bodyParts) {
      return fetchJoined((...question) => fetchListed(inFolder, ...question), command, range, items);
    }
    const ask = (current: ImapSession) => fetchMessages(current, command, range, items);
    return items.source ? readContent(inFolder, ask) : ask(connection.session);
  }

  /** Whether the server did it in time. Otherwise the connection is closed. */
  async function within(timeoutMs: number, work: () => Promise<unknown>): Promise<boolean> {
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
    get takesWords() {
      return connection.session.canSendLiterals;
    },
    connect: () => connection.open(),
    close: () => connection.close(),
    async logout() {
      await within(LOGOUT_TIMEOUT_MS, async () => {
        if (connection.session.usable) await connection.session.logout();
      });
      connection.close();
    },
    leaveFolder: () => within(ANSWER_TIMEOUT_MS, () => connection.leaveFolder()),
    answers: () => within(ANSWER_TIMEOUT_MS, () => connection.session.execute('NOOP', [])),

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
    async addLabels(uids, labels) {
      // Gmail's own begin with a backslash, like marks. It gives these two itself.
      const given = labels.filter((label) => label !== '\\Sent' && label !== '\\Draft');
      const names = given.map((label) => (label.startsWith('\\') ? atom(label) : label));
      await connection.session.execute('UID STORE', [messageSet(uids), atom('+X-GM-LABELS'), names]);
    },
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
    onHangUp(listener) {
      const { session } = connection;
      const onClose = () => {
        if (!session.isGivenUp) listener();
      };
      session.on('close', onClose);
      return () => session.off('close', onClose);
    },
  };
  return client;
}
