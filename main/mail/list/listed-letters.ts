import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import type { FetchedMessage, ImapClient, OpenMailbox } from '../imap/imap-client.ts';
import type { DirectAccount } from '../service/direct-account.ts';
import { SUMMARY_ITEMS } from './message-summary.ts';

/** The usual number of folders in a list of all folders. */
const MAX_FOLDERS = 60;
/** Some servers always report the same change counter, so the cache expires after this time. */
const TRUST_MS = 5 * 60_000;

type ShownFolder = {
  uidValidity: string;
  letters: Map<number, FetchedMessage>;
  /** The flags of letters requested since the folder's last change. */
  marks: Map<number, FetchedMessage>;
  version: string | undefined;
  /** Until then, an unchanged version needs no new request. */
  trustedUntil: number;
  /** The connection that reported the version. It ends if the server is restored from a backup. */
  source?: Pick<ImapClient, 'isOpen'>;
  /** The newest letters of that version. */
  newest?: { range: string; rows: FetchedMessage[] };
};

/**
 * Caches the data of listed letters. Only a letter's flags can change, and the server may report that not even those
 * have. Lists are reloaded every half minute, and headers are nearly all of their data.
 */
export class ListedLetters {
  readonly #folders = new Map<string, ShownFolder>();

  /** The letters in a range of sequence numbers of the open folder. */
  async fetchNewest(client: ImapClient, account: DirectAccount, range: string): Promise<FetchedMessage[]> {
    const folder = this.#openFolder(client, account);
    if (!folder) return client.fetchBySequence(range, SUMMARY_ITEMS);
    if (folder.newest?.range === range) return folder.newest.rows;
    const { version } = folder;
    const rows = await this.#fetchRange(client, folder, range);
    folder.letters = new Map(rows.filter(isWhole).map((row) => [row.uid, row]));
    // Another request may have found a newer version meanwhile.
    const isCurrent = version !== undefined && folder.version === version;
    // An incomplete answer isn't cached, because it would be shown until the folder changes.
    if (isCurrent && rows.length === countOf(range) && rows.every(isWhole)) folder.newest = { range, rows };
    return rows;
  }

  async #fetchRange(client: ImapClient, folder: ShownFolder, range: string): Promise<FetchedMessage[]> {
    const { letters } = folder;
    if (letters.size === 0) return (await client.fetchBySequence(range, SUMMARY_ITEMS)).map(toKeep);
    const marks = await client.fetchBySequence(range, { flags: true, internalDate: true });
    // Some servers use the same UIDVALIDITY for every folder, even for a replaced one, so the arrival time is compared too.
    const isKnown = ({ uid, internalDate }: FetchedMessage) =>
      letters.has(uid) && letters.get(uid)?.internalDate?.valueOf() === internalDate?.valueOf();
    const unknown = marks.flatMap((row) => (isKnown(row) ? [] : [row.uid]));
    const fresh = unknown.length > 0 ? (await client.fetch(unknown, SUMMARY_ITEMS)).map(toKeep) : [];
    const known = marks.filter(isKnown).flatMap(({ uid, flags }) => {
      const letter = letters.get(uid);
      return letter && flags ? [{ ...letter, flags }] : [];
    });
    return [...fresh, ...known];
  }

  /** The UIDs and flags of those letters that still exist in the open folder. */
  async fetchMarks(
    client: ImapClient,
    account: DirectAccount,
    uids: readonly number[],
  ): Promise<FetchedMessage[]> {
    const folder = this.#openFolder(client, account);
    const version = folder?.version;
    if (!folder || version === undefined) return client.fetch(uids, { flags: true });
    // Deleted letters are requested each time.
    const areKnown = uids.every((uid) => folder.marks.has(uid));
    if (areKnown) return uids.flatMap((uid) => folder.marks.get(uid) ?? []);
    const rows = await client.fetch(uids, { flags: true });
    if (folder.version === version) for (const row of rows) folder.marks.set(row.uid, row);
    return rows;
  }

  #openFolder(client: ImapClient, { id, username, imap }: DirectAccount): ShownFolder | undefined {
    const { mailbox } = client;
    if (!mailbox?.uidValidity) return undefined;
    // On another server, the same UIDs refer to other letters.
    const key = JSON.stringify([id, username, imap.host, imap.port, mailbox.path]);
    const { uidValidity } = mailbox;
    const before = this.#folders.get(key);
    const folder: ShownFolder =
      before?.uidValidity === uidValidity
        ? before
        : { uidValidity, letters: new Map(), marks: new Map(), version: undefined, trustedUntil: 0 };
    const version = versionOf(mailbox);
    const isTrusted =
      version !== undefined && folder.source?.isOpen === true && !isPauseOver(folder.trustedUntil, TRUST_MS);
    if (!isTrusted || version !== folder.version) {
      folder.version = version;
      folder.trustedUntil = Date.now() + TRUST_MS;
      folder.source = client;
      folder.marks.clear();
      delete folder.newest;
    }
    if (!isTrusted) {
      for (const [uid, { size }] of folder.letters) if (size === 0) folder.letters.delete(uid);
    }
    // Moved to the end, so that the least recently used folder is removed first.
    this.#folders.delete(key);
    this.#folders.set(key, folder);
    const [oldest] = this.#folders.keys();
    if (this.#folders.size > MAX_FOLDERS && oldest !== undefined) this.#folders.delete(oldest);
    return folder;
  }
}

/** The number of letters in a range such as "5:9". */
function countOf(range: string): number {
  const [first = 0, last = first] = range.split(':').map(Number);
  return last - first + 1;
}

/** Copies the headers: a small buffer may be part of a larger one and would keep all of it in memory. */
function toKeep(row: FetchedMessage): FetchedMessage {
  return row.headers ? { ...row, headers: Buffer.from(new Uint8Array(row.headers).buffer) } : row;
}

/** A letter that the server can't read has the size 0. Some servers close the connection whenever it is requested. */
function isWhole({ size, headers }: FetchedMessage): boolean {
  return size === 0 || Boolean(size && headers);
}

/** Changes whenever the folder does; undefined if the server has no change counter. */
function versionOf({ highestModseq, exists, uidNext }: OpenMailbox): string | undefined {
  return highestModseq && uidNext ? [highestModseq, exists, uidNext].join() : undefined;
}
