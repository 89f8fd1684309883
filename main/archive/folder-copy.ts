import { setImmediate } from 'node:timers/promises';
import { errorCode } from '../../shared/user-error.ts';
import type { ImapFolderState } from '../services/archive/archive-folder-state.ts';
import type { ArchiveMailboxWindow, ArchiveSummary, FlagRecord } from '../services/mail/mail-provider.ts';
import { FailedMessages } from './failed-messages.ts';
import type { FolderStep } from './folder-scan.ts';
import { scanWindow, type UidRange } from './window-scan.ts';

/** What is wrong with one message only. */
const MESSAGE_FAILURES = ['ARCHIVE_INCOMPLETE', 'ARCHIVE_FETCH_INCOMPLETE', 'TOO_LARGE'];

export type Scan = UidRange & {
  /** From the newest message down. */
  downwards: boolean;
  /** How many UIDs one question covers. */
  limit: number;
  /** Also tries messages that have failed before. */
  isRetry?: boolean;
};
type DownloadedRange = {
  range: UidRange;
  /** Settles when the copy of the range agrees with the server. */
  verified: Promise<void>;
};

/** The stored copy of one folder while it is compared with the server. */
export class FolderCopy {
  readonly state: ImapFolderState;
  readonly failed: FailedMessages;
  /** Something that listings show is different now. */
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

  /** Deletes what the server no longer has of a range and changes what differs. True when anything did. */
  async reconcile(
    { first, last }: UidRange,
    rows: readonly (ArchiveSummary | Omit<ArchiveSummary, 'preview'> | FlagRecord)[],
  ): Promise<boolean> {
    const { archive, account, path, signal } = this.#step;
    signal.throwIfAborted();
    return (await archive.reconcile(account.id, path, this.state.uidValidity, first, last, rows)) > 0;
  }

  /** The only place where messages are downloaded. Small ones may still be on their way to the disk afterwards. */
  async download({ isRetry = false, ...scan }: Scan): Promise<DownloadedRange> {
    const { list, nearestUid } = this.#window;
    const { rows, ...range } = await scanWindow<ArchiveSummary>({ ...scan, read: list, nearestUid });
    if (range.first > range.last) return { range, verified: Promise.resolve() };
    const missing = await this.#missing(scan.downwards ? rows.toReversed() : rows, isRetry);
    const gone = new Set<number>();
    const store = async (row: ArchiveSummary) => {
      if (!(await this.#store(row))) gone.add(row.uid);
    };

    await this.#step.myTurn();
    const small = (await this.#window.prefetch?.(missing)) ?? new Set();
    const storing: Promise<void>[] = [];
    try {
      for (const row of missing) {
        if (small.has(row.uid)) {
          const stored = store(row);
          // Its failure is told at the end of them all.
          stored.catch(() => {});
          storing.push(stored);
          // Begun all at once, they would keep the rest of the program waiting.
          await setImmediate();
        } else {
          await this.#step.myTurn();
          await store(row);
        }
      }
    } catch (error) {
      await Promise.allSettled(storing);
      throw error;
    }
    const verified = allOf(storing).then(() =>
      this.#verify(
        range,
        rows.filter(({ uid }) => !gone.has(uid)),
      ),
    );
    // Whoever waits for it later is told of its failure then.
    verified.catch(() => {});
    return { range, verified };
  }

  async #verify(range: UidRange, present: readonly ArchiveSummary[]): Promise<void> {
    this.failed.keepListed(range.first, range.last, new Set(present.map(({ uid }) => uid)));
    if (await this.reconcile(range, present.map(withKnownPreview))) this.hasChanged = true;
  }

  async #missing(rows: readonly ArchiveSummary[], isRetry: boolean): Promise<ArchiveSummary[]> {
    const { archive, signal } = this.#step;
    const areStored = await archive.areStored(rows);
    signal.throwIfAborted();
    if (areStored.some(Boolean)) await this.#markReady();
    return rows.filter((row, index) => {
      if (areStored[index]) this.failed.delete(row.uid);
      return !areStored[index] && (isRetry || !this.failed.has(row.uid));
    });
  }

  /** False when the message is gone from the server. */
  async #store(row: ArchiveSummary): Promise<boolean> {
    const { archive, signal } = this.#step;
    signal.throwIfAborted();
    try {
      const isStored = await this.#window.download(
        row.uid,
        (source, expectedSize) => archive.put(row, row, source, { expectedSize, signal }),
        { summary: row },
      );
      this.failed.delete(row.uid);
      if (isStored) {
        this.hasChanged = true;
        await this.#markReady();
      }
      return true;
    } catch (error) {
      signal.throwIfAborted();
      const code = errorCode(error) ?? '';
      if (code === 'NOT_FOUND') return false;
      if (!MESSAGE_FAILURES.includes(code)) throw error;
      this.failed.add(row.uid);
      // At once: when the connection was lost with it, the next step must not begin with the same message.
      await this.save();
      return true;
    }
  }

  /** Listings may use the copy from its first message on. */
  async #markReady(): Promise<void> {
    if (this.state.ready) return;
    this.state.ready = true;
    await this.save();
    this.#step.onChange();
  }
}

/** A listing of the server has no previews; one that was stored with the message stays. */
function withKnownPreview(row: ArchiveSummary): ArchiveSummary | Omit<ArchiveSummary, 'preview'> {
  if (row.preview !== '') return row;
  const { preview: _preview, ...known } = row;
  return known;
}

/** Tells the first failure when all of them have ended. */
async function allOf(work: readonly Promise<void>[]): Promise<void> {
  await Promise.allSettled(work);
  await Promise.all(work);
}
