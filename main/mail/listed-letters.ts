import { isPauseOver } from '../kit/pause-over.ts';
import type { FetchedMessage, ImapClient, OpenMailbox } from './imap/imap-client.ts';
import type { DirectAccount } from './mail-connection.ts';
import { SUMMARY_ITEMS } from './message-summary.ts';

/** As many as a list of all folders usually shows. */
const MAX_FOLDERS = 60;
/** Some servers tell the same count of changes for ever. */
const TRUST_MS = 5 * 60_000;

type ShownFolder = {
  uidValidity: string;
  letters: Map<number, FetchedMessage>;
  /** The marks of the letters that were asked for since the folder was last found changed. */
  marks: Map<number, FetchedMessage>;
  version: string | undefined;
  /** Until then nothing is asked again of the same version. */
  trustedUntil: number;
  /** The connection that the version was told on. A server that was restored from a backup meanwhile has ended it. */
  toldOn?: Pick<ImapClient, 'isOpen'>;
  /** The newest letters of that version, as they were asked for. */
  newest?: { range: string; rows: FetchedMessage[] };
};

/**
 * Remembers what lists have shown. Of a letter only the marks can change, and a server may say that not even those have.
 * A list is asked for every half minute, and its headers are nearly all that it takes from the line.
 */
export class ListedLetters {
  readonly #folders = new Map<string, ShownFolder>();

  /** The letters of a range of sequence numbers of the open folder. */
  async fetchNewest(client: ImapClient, account: DirectAccount, range: string): Promise<FetchedMessage[]> {
    const folder = this.#openFolder(client, account);
    if (!folder) return client.fetchBySequence(range, SUMMARY_ITEMS);
    if (folder.newest?.range === range) return folder.newest.rows;
    const { version } = folder;
    const rows = await this.#fetchRange(client, folder, range);
    folder.letters = new Map(rows.filter(isWhole).map((row) => [row.uid, row]));
    // Somebody else may have found a later version meanwhile.
    const isCurrent = version !== undefined && folder.version === version;
    // A reply that lacks a letter must not stand for the folder until something changes there.
    if (isCurrent && rows.length === countOf(range) && rows.every(isWhole)) folder.newest = { range, rows };
    return rows;
  }

  async #fetchRange(client: ImapClient, folder: ShownFolder, range: string): Promise<FetchedMessage[]> {
    const { letters } = folder;
    if (letters.size === 0) return (await client.fetchBySequence(range, SUMMARY_ITEMS)).map(toKeep);
    const marks = await client.fetchBySequence(range, { flags: true, internalDate: true });
    // Some servers number every folder alike, also one that took the place of another.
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

  /** The UIDs and marks of those letters of the open folder that are still there. */
  async fetchMarks(
    client: ImapClient,
    account: DirectAccount,
    uids: readonly number[],
  ): Promise<FetchedMessage[]> {
    const folder = this.#openFolder(client, account);
    const version = folder?.version;
    if (!folder || version === undefined) return client.fetch(uids, { flags: true });
    // What is gone is asked for each time.
    const areKnown = uids.every((uid) => folder.marks.has(uid));
    if (areKnown) return uids.flatMap((uid) => folder.marks.get(uid) ?? []);
    const rows = await client.fetch(uids, { flags: true });
    if (folder.version === version) for (const row of rows) folder.marks.set(row.uid, row);
    return rows;
  }

  #openFolder(client: ImapClient, { id, username, imap }: DirectAccount): ShownFolder | undefined {
    const { mailbox } = client;
    if (!mailbox?.uidValidity) return undefined;
    // On another server the same numbers name other letters.
    const key = JSON.stringify([id, username, imap.host, imap.port, mailbox.path]);
    const { uidValidity } = mailbox;
    const before = this.#folders.get(key);
    const folder: ShownFolder =
      before?.uidValidity === uidValidity
        ? before
        : { uidValidity, letters: new Map(), marks: new Map(), version: undefined, trustedUntil: 0 };
    const version = versionOf(mailbox);
    const isTrusted =
      version !== undefined && folder.toldOn?.isOpen === true && !isPauseOver(folder.trustedUntil, TRUST_MS);
    if (!isTrusted || version !== folder.version) {
      folder.version = version;
      folder.trustedUntil = Date.now() + TRUST_MS;
      folder.toldOn = client;
      folder.marks.clear();
      delete folder.newest;
    }
    // The last one that was asked for is the last to go.
    this.#folders.delete(key);
    this.#folders.set(key, folder);
    const [oldest] = this.#folders.keys();
    if (this.#folders.size > MAX_FOLDERS && oldest !== undefined) this.#folders.delete(oldest);
    return folder;
  }
}

/** How many letters a range such as "5:9" has. */
function countOf(range: string): number {
  const [first = 0, last = first] = range.split(':').map(Number);
  return last - first + 1;
}

/** Small pieces lie in memory that they share with others, and keep all of it. */
function toKeep(row: FetchedMessage): FetchedMessage {
  return row.headers ? { ...row, headers: Buffer.from(new Uint8Array(row.headers).buffer) } : row;
}

/** Of a letter that the server can't read at the moment it may know more the next time. */
function isWhole({ size, headers }: FetchedMessage): boolean {
  return Boolean(size && headers);
}

/** Differs whenever anything in the folder does; undefined when the server doesn't tell. */
function versionOf({ highestModseq, exists, uidNext }: OpenMailbox): string | undefined {
  return highestModseq && uidNext ? [highestModseq, exists, uidNext].join() : undefined;
}
