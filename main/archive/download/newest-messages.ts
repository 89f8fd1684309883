import { createHash } from 'node:crypto';
import type { ArchiveMailboxWindow, FlagRecord } from '../../mail/access/mail-access.ts';
import type { FolderCopy } from './folder-copy.ts';
import type { FolderStep } from './folder-step.ts';
import { scanWindow, UID_WINDOW, type UidRange } from './window-scan.ts';

/** Keeps the newest messages of a copy up to date: their flags, and deleted messages. */
export class NewestMessages {
  readonly #step: FolderStep;
  readonly #window: ArchiveMailboxWindow;
  readonly #copy: FolderCopy;

  constructor(step: FolderStep, window: ArchiveMailboxWindow, copy: FolderCopy) {
    this.#step = step;
    this.#window = window;
    this.#copy = copy;
  }

  /** Updates the messages with the smallest request that the server supports. */
  async refresh(): Promise<void> {
    if (!(await this.#followChanges()) && !(await this.#areAsCompared())) await this.compare();
  }

  /** Returns whether anything was different here. */
  async compare(): Promise<boolean> {
    const { floorUid, headUid } = this.#copy.state;
    const { listFlags: read, nearestUid } = this.#window;
    const newest = { first: floorUid, last: headUid, downwards: true, limit: UID_WINDOW };
    const seen = await scanWindow<FlagRecord>({ ...newest, read, nearestUid });
    const hasChanged = await this.#copy.reconcile(seen, seen.rows);
    const { marks } = this.#window;
    if (marks) {
      const uidsOf = (isMarked: (row: FlagRecord) => boolean) =>
        seen.rows.flatMap((row) => (isMarked(row) ? [row.uid] : []));
      const marked = digestOf({
        unread: uidsOf(({ read }) => !read),
        starred: uidsOf(({ starred }) => starred),
      });
      this.#copy.state.compared = { first: seen.first, headUid, exists: marks.exists, marks: marked };
    }
    if (hasChanged) this.#step.onChange();
    return hasChanged;
  }

  /** Compares only the lists of unread and starred messages, which is much less data than all flags. */
  async #areAsCompared(): Promise<boolean> {
    const { headUid, compared } = this.#copy.state;
    const { marks } = this.#window;
    if (!marks || this.#step.wasTouched) return false;
    if (compared?.exists !== marks.exists || compared.headUid !== headUid) return false;
    // Some servers refuse to search.
    const marked = await marks.of(compared.first, headUid).catch(() => undefined);
    return marked !== undefined && digestOf(marked) === compared.marks;
  }

  /**
   * Applies the changes since the last check. Returns false if the server can't report changes, or if messages were
   * deleted too.
   */
  async #followChanges(): Promise<boolean> {
    const { state } = this.#copy;
    const { changes, headUid } = this.#window;
    const { followed } = state;
    if (!changes) return false;
    const { modseq, exists } = changes;
    const isCounting = followed && BigInt(modseq) >= BigInt(followed.modseq);
    const isSame = followed?.modseq === modseq && followed.exists === exists;
    if (isSame && !this.#step.wasTouched) return true;
    // Some servers have a change counter but reject this request. If the connection was lost, the next request fails
    // as well.
    const since = isCounting ? this.#knownUntil(followed.modseq) : undefined;
    const changed = since ? await changes.since(since).catch(() => undefined) : [];
    if (!changed) return false;
    if (await this.#copy.change(changed)) this.#step.onChange();
    state.followed = { modseq, exists, headUid };
    if (!isCounting) return false;
    const arrived = changed.filter(({ uid }) => uid > followed.headUid);
    const isWhole = exists === followed.exists + arrived.length;
    return isWhole && this.#compareArrived({ first: followed.headUid + 1, last: state.headUid });
  }

  /**
   * Checks the newly stored messages separately: some may have been deleted already, which the message count doesn't show.
   */
  async #compareArrived(range: UidRange): Promise<boolean> {
    const { first, last } = range;
    if (first > last) return true;
    if (last - first >= UID_WINDOW) return false;
    const seen = await this.#window.listFlags(first, last);
    if (await this.#copy.reconcile(range, seen)) this.#step.onChange();
    return true;
  }

  /** The value of the change counter up to which the copy contains all changes. */
  #knownUntil(followed: string): string {
    const { audited } = this.#copy.state;
    const isEarlier = audited && BigInt(audited.modseq) < BigInt(followed);
    return this.#step.wasTouched && isEarlier ? audited.modseq : followed;
  }
}

function digestOf({ unread, starred }: { unread: number[]; starred: number[] }): string {
  const ascending = [unread, starred].map((uids) => uids.toSorted((a, b) => a - b));
  return createHash('sha256').update(JSON.stringify(ascending)).digest('base64');
}
