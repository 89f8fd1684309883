import { pipeline, type Readable, Transform } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { errorCode } from '../../../shared/user-error.ts';
import type { ArchiveMailboxWindow, ArchiveSummary, FlagRecord } from '../../mail/access/mail-access.ts';
import type { ImapFolderState } from '../store/archive-folder-state.ts';
import type { SeenMessage, SmallLetter } from '../store/mail-archive.ts';
import { FRAME_BYTES } from '../store/message-frames.ts';
import { FailedMessages } from './failed-messages.ts';
import type { FolderStep } from './folder-step.ts';
import { withKnownPreview } from './known-preview.ts';
import { type ScannedRange, scanWindow, type UidRange } from './window-scan.ts';

/** Errors that concern only one message. */
const MESSAGE_FAILURES = ['ARCHIVE_INCOMPLETE', 'ARCHIVE_FETCH_INCOMPLETE', 'TOO_LARGE'];

/** Changes are made in batches, so that other requests to the archive wait for one batch at most. */
const CHANGED_TOGETHER = 512;

export type Scan = UidRange & {
  /** Starts with the newest message. */
  downwards: boolean;
  limit: number;
};
type SmallContent = Omit<SmallLetter, 'summary'>;
export type ListedRange = ScannedRange<ArchiveSummary>;

/** The stored copy of one folder while it is compared with the server. */
export class FolderCopy {
  readonly state: ImapFolderState;
  readonly failed: FailedMessages;
  /** Whether anything visible in message lists has changed. */
  hasChanged = false;
  readonly #step: FolderStep;
  readonly #window: ArchiveMailboxWindow;

  constructor(step: FolderStep, window: ArchiveMailboxWindow, state: ImapFolderState) {
    this.#step = step;
    this.#window = window;
    this.state = state;
    this.failed = new FailedMessages(state.failed);
  }

  async save(): Promise<void> {
    const { archive, account, path, signal } = this.#step;
    signal.throwIfAborted();
    this.state.failed = this.failed.list();
    await archive.setFolder(account.id, path, this.state);
  }

  /**
   * Deletes messages in a range that are gone from the server and updates changed flags. Returns whether anything was
   * different.
   */
  async reconcile({ first, last }: UidRange, seen: readonly SeenMessage[]): Promise<boolean> {
    const { archive, account, path, signal } = this.#step;
    signal.throwIfAborted();
    const { uidValidity } = this.state;
    const { changes, damaged } = await archive.reconcile(account.id, path, uidValidity, first, last, seen);
    for (const uid of damaged) this.failed.request(uid);
    return changes > 0;
  }

  /** Lists the next messages of a range on the server, in download order. */
  async list(scan: Scan): Promise<ListedRange> {
    const { list: read, nearestUid } = this.#window;
    const { rows, ...range } = await scanWindow<ArchiveSummary>({ ...scan, read, nearestUid });
    return { ...range, rows: scan.downwards ? rows.toReversed() : rows };
  }

  /**
   * Downloads messages; no other function does. Small ones may still be written to the disk afterwards: `verified`
   * resolves when the copy of the range matches the server. A retry includes messages that have failed before.
   */
  async download({ rows, ...range }: ListedRange, isRetry = false): Promise<{ verified: Promise<void> }> {
    if (range.first > range.last) return { verified: Promise.resolve() };
    const missing = await this.#missing(rows, isRetry);
    const { small: found, others } = await this.#findHere(missing);
    await this.#myTurn();
    const fetched = (await this.#window.fetchSmall?.(others)) ?? new Map<number, Buffer>();
    for (const { length } of fetched.values()) this.#step.allowance?.spend(length);
    const small = new Map([...found, ...[...fetched].map(([uid, content]) => [uid, { content }] as const)]);
    const storing = this.#storeSmall(missing, small);
    // The failure is reported when the promise is awaited later.
    storing.catch(() => {});
    const gone = new Set<number>();
    try {
      for (const row of others) {
        if (small.has(row.uid)) continue;
        await this.#myTurn();
        if (!(await this.#store(row))) gone.add(row.uid);
      }
    } catch (error) {
      await Promise.allSettled([storing]);
      throw error;
    }
    const present = rows.filter(({ uid }) => !gone.has(uid));
    // Messages that were just stored from a row can't differ from it.
    const seen = present.map((row) => (small.has(row.uid) ? { uid: row.uid } : seenMessage(row)));
    const verified = storing.then(() => this.#verify(range, seen));
    verified.catch(() => {});
    return { verified };
  }

  /**
   * Uses copies that are already on this computer: from another folder, which may have been renamed, or from before the
   * folder got a new UIDVALIDITY. Large letters are stored at once; the contents of small ones are returned.
   */
  async #findHere(rows: readonly ArchiveSummary[]) {
    const { archive, account, signal } = this.#step;
    const small = new Map<number, SmallContent>();
    const stored = new Set<number>();
    const copies = rows.length > 0 ? await archive.findCopies(account.id, rows) : [];
    const take = async (row: ArchiveSummary) => {
      const copy = copies[rows.indexOf(row)];
      const letter = copy && (await archive.openRawWithSize(copy));
      if (!letter) return;
      if (letter.size <= FRAME_BYTES) {
        small.set(row.uid, { content: await buffer(letter.stream), source: letter.stream });
        return;
      }
      row.preview ||= copy.preview;
      const isNew = await archive.put(row, row, letter.stream, { expectedSize: letter.size, signal });
      stored.add(row.uid);
      if (isNew) await this.#noteStored(row);
    };
    const isSmall = ({ size }: ArchiveSummary) => size <= FRAME_BYTES;
    // A copy that can't be read is downloaded from the server instead.
    await Promise.allSettled(rows.filter(isSmall).map(take));
    for (const row of rows) {
      signal.throwIfAborted();
      if (!isSmall(row)) await take(row).catch(() => {});
    }
    signal.throwIfAborted();
    return { small, others: rows.filter(({ uid }) => !small.has(uid) && !stored.has(uid)) };
  }

  async #noteStored({ uid }: ArchiveSummary): Promise<void> {
    this.failed.delete(uid);
    this.hasChanged = true;
    await this.#markReady();
  }

  async #verify(range: UidRange, seen: readonly SeenMessage[]): Promise<void> {
    this.failed.keepListed(range.first, range.last, new Set(seen.map(({ uid }) => uid)));
    if (await this.reconcile(range, seen)) this.hasChanged = true;
  }

  /** Compares the next stored messages of a range with the flags on the server, and downloads missing messages. */
  async compare(scan: Scan, listedTogether: number): Promise<UidRange> {
    const { listFlags: read, nearestUid } = this.#window;
    const { rows, ...range } = await scanWindow<FlagRecord>({ ...scan, read, nearestUid });
    if (range.first > range.last) return range;
    const missing = new Set(await this.#missing(rows, false));
    for (const gap of gapsOf(rows, missing)) {
      for (let { first } = gap; first <= gap.last; ) {
        const listed = await this.list({ ...gap, first, downwards: false, limit: listedTogether });
        await (await this.download(listed)).verified;
        first = listed.last + 1;
      }
    }
    await this.#verify(range, rows);
    return range;
  }

  /** Applies flags that were changed on the server. Returns whether any were different here. */
  async change(changed: readonly FlagRecord[]): Promise<boolean> {
    const { archive, account, path, signal } = this.#step;
    const { uidValidity } = this.state;
    let hasChanged = false;
    const alike = Map.groupBy(changed, ({ uid, ...marks }) => JSON.stringify(marks));
    for (const [marks, messages] of alike) {
      for (let next = 0; next < messages.length; next += CHANGED_TOGETHER) {
        const refs = messages
          .slice(next, next + CHANGED_TOGETHER)
          .map(({ uid }) => ({ accountId: account.id, folder: path, uidValidity, uid }));
        signal.throwIfAborted();
        hasChanged = (await archive.applyMessageChanges(refs, JSON.parse(marks))) || hasChanged;
      }
    }
    return hasChanged;
  }

  #myTurn(): Promise<void> {
    return this.#step.myTurn(this.#window.isAwaited);
  }

  async #missing<Row extends { uid: number }>(rows: readonly Row[], isRetry: boolean): Promise<Row[]> {
    const { archive, account, path, signal } = this.#step;
    const { uidValidity } = this.state;
    const areStored = await archive.areStored(
      rows.map(({ uid }) => ({ accountId: account.id, folder: path, uidValidity, uid })),
    );
    signal.throwIfAborted();
    if (areStored.some(Boolean)) await this.#markReady();
    return rows.filter((row, index) => {
      if (areStored[index]) this.failed.delete(row.uid);
      return !areStored[index] && (isRetry || !this.failed.has(row.uid));
    });
  }

  async #storeSmall(
    rows: readonly ArchiveSummary[],
    sources: ReadonlyMap<number, SmallContent>,
  ): Promise<void> {
    if (sources.size === 0) return;
    const letters = rows.flatMap((summary) => {
      const source = sources.get(summary.uid);
      return source ? [{ summary, ...source }] : [];
    });
    const refused = await this.#putTogether(letters);
    for (const uid of sources.keys()) {
      if (refused.has(uid)) this.failed.add(uid);
      else this.failed.delete(uid);
    }
    if (refused.size === letters.length) return;
    this.hasChanged = true;
    await this.#markReady();
  }

  /**
   * Stores letters in one write and returns those that failed. One bad letter doesn't prevent the others from being stored.
   */
  async #putTogether(letters: readonly SmallLetter[]): Promise<ReadonlySet<number>> {
    const { archive, closing } = this.#step;
    const put = async (some: readonly SmallLetter[]) => {
      try {
        await archive.putAll(some, { signal: closing });
      } catch (error) {
        // Errors with a code come from the disk or the database, or mean that a message was deleted meanwhile.
        if (closing.aborted || errorCode(error) !== undefined) throw error;
        return { error };
      }
    };
    const failure = await put(letters);
    if (!failure) return new Set();
    const refused = new Set<number>();
    for (const letter of letters) if (await put([letter])) refused.add(letter.summary.uid);
    // If every letter fails, the letters are not the cause.
    if (letters.length > 1 && refused.size === letters.length) throw failure.error;
    return refused;
  }

  /** Returns false if the message is gone from the server. */
  async #store(row: ArchiveSummary): Promise<boolean> {
    const { archive, signal, closing } = this.#step;
    signal.throwIfAborted();
    try {
      const isStored = await this.#window.download(
        row.uid,
        (source, expectedSize) =>
          archive.put(row, row, this.#counted(source), { expectedSize, signal: closing }),
        { summary: row, canRepeat: true },
      );
      if (isStored) await this.#noteStored(row);
      else this.failed.delete(row.uid);
      return true;
    } catch (error) {
      closing.throwIfAborted();
      const code = errorCode(error) ?? '';
      if (code === 'NOT_FOUND') return false;
      if (!MESSAGE_FAILURES.includes(code)) throw error;
      this.failed.add(row.uid);
      // Saved at once: if the connection was lost because of this message, the next step must not start with it again.
      await this.save();
      return true;
    }
  }

  /** Counts what arrives of a letter towards the daily limit, even if the rest of it never does. */
  #counted(source: Readable): Readable {
    const { allowance } = this.#step;
    if (!allowance) return source;
    const counting = new Transform({
      transform(piece: Buffer, _encoding, pass) {
        allowance.spend(piece.length);
        pass(null, piece);
      },
    });
    // The reader of the returned stream gets the error of a failed source.
    return pipeline(source, counting, () => {});
  }

  /** Message lists may use the copy once it contains a message. */
  async #markReady(): Promise<void> {
    if (this.state.ready) return;
    this.state.ready = true;
    await this.save();
    this.#step.onChange();
  }
}

function gapsOf(rows: readonly FlagRecord[], missing: ReadonlySet<FlagRecord>): UidRange[] {
  const gaps: UidRange[] = [];
  let isOpen = false;
  for (const row of rows.toSorted((one, other) => one.uid - other.uid)) {
    const last = gaps.at(-1);
    if (!missing.has(row)) isOpen = false;
    else if (isOpen && last) last.last = row.uid;
    else {
      gaps.push({ first: row.uid, last: row.uid });
      isOpen = true;
    }
  }
  return gaps;
}

/** For a letter that the server can't read at the moment, only the flags are known. The rest of the stored copy stays. */
function seenMessage(row: ArchiveSummary): SeenMessage {
  const { uid, flags, read, starred, size } = row;
  const marks: FlagRecord = { uid, flags, read, starred };
  return size === 0 ? marks : withKnownPreview(row);
}
