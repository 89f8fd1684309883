import type { MailProviderKey } from '../../../shared/accounts/presets.ts';
import type { ImapSettings } from '../service/server-settings.ts';
import { fetchListed, readContent } from './damaged-letters.ts';
import { folderView } from './folder-view.ts';
import type { FetchItems, ImapClient } from './imap-client.ts';
import { ImapConnection } from './imap-connection.ts';
import { confirmed, mapped } from './imap-failure.ts';
import { fetchMessages } from './imap-fetch.ts';
import { folderStatus, listFolders, nextUid } from './imap-folder-list.ts';
import { moveMessages, removeMessages } from './imap-move.ts';
import { searchReadable } from './imap-search.ts';
import { atom, type ImapSession, messageSet } from './library/imap-session.ts';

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
    nextUid: (path) => nextUid(connection.session, path),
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
