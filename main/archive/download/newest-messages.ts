import { createHash } from 'node:crypto';
import type { ArchiveMailboxWindow, FlagRecord } from '../../mail/mail-provider.ts';
import type { FolderCopy } from './folder-copy.ts';
import type { FolderStep } from './folder-scan.ts';
import { scanWindow, UID_WINDOW, type UidRange } from './window-scan.ts';

/** The newest messages of a copy, kept as the server has them now: their marks, and which of them are still there. */
export class NewestMessages {
  readonly #step: FolderStep;
  readonly #window: ArchiveMailboxWindow;
  readonly #copy: FolderCopy;

  constructor(step: FolderStep, window: ArchiveMailboxWindow, copy: FolderCopy) {
    this.#step = step;
    this.#window = window;
    this.#copy = copy;
  }

  /** Asks the server for as little as it allows. */
  async refresh(): Promise<void> {
    if (!(await this.#followChanges()) && !(await this.#areAsCompared())) await this.compare();
  }

  /** True when anything was different here. */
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

  /** A list of marked messages is a small part of what the marks of all cost. */
  async #areAsCompared(): Promise<boolean> {
    const { headUid, compared } = this.#copy.state;
    const { marks } = this.#window;
    if (!marks || this.#step.wasTouched) return false;
    if (compared?.exists !== marks.exists || compared.headUid !== headUid) return false;
    // Some servers refuse to search.
    const marked = await marks.of(compared.first, headUid).catch(() => undefined);
    return marked !== undefined && digestOf(marked) === compared.marks;
  }

  /** Takes over what was changed since the last time. False when the server doesn't tell, or messages are gone, too. */
  async #followChanges(): Promise<boolean> {
    const { state } = this.#copy;
    const { changes, headUid } = this.#window;
    const { followed } = state;
    if (!changes) return false;
    const { modseq, exists } = changes;
    const isCounting = followed && BigInt(modseq) >= BigInt(followed.modseq);
    const isSame = followed?.modseq === modseq && followed.exists === exists;
    if (isSame && !this.#step.wasTouched) return true;
    // Some servers count and then don't understand the question. A lost connection fails the next one, too.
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

  /** What was stored since the last time may be gone again, and the number of messages doesn't tell that. */
  async #compareArrived(range: UidRange): Promise<boolean> {
    const { first, last } = range;
    if (first > last) return true;
    if (last - first >= UID_WINDOW) return false;
    const seen = await this.#window.listFlags(first, last);
    if (await this.#copy.reconcile(range, seen)) this.#step.onChange();
    return true;
  }

  /** The count of changes up to which the copy knows them all. */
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
