import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import type { FailedMessage } from '../store/archive-folder-state.ts';

const FIRST_RETRY_MS = 60_000;
/** Some letters never arrive complete, and each attempt can cost 30 MiB. */
const LONGEST_RETRY_MS = 3_600_000;

/** The messages of a folder that failed to download, sorted by their next attempt. */
export class FailedMessages {
  readonly #byUid: Map<number, FailedMessage>;

  constructor(failed: readonly FailedMessage[]) {
    this.#byUid = new Map(failed.map((message) => [message.uid, message]));
  }

  has(uid: number): boolean {
    return this.#byUid.has(uid);
  }

  add(uid: number): void {
    const tries = (this.#byUid.get(uid)?.tries ?? 0) + 1;
    const delay = Math.min(FIRST_RETRY_MS * 2 ** (tries - 1), LONGEST_RETRY_MS);
    this.#byUid.delete(uid);
    this.#byUid.set(uid, { uid, retryAt: Date.now() + delay, tries });
  }

  /** Schedules the message for the next step. */
  request(uid: number): void {
    this.#byUid.set(uid, { ...this.#byUid.get(uid), uid, retryAt: 0 });
  }

  delete(uid: number): void {
    this.#byUid.delete(uid);
  }

  /** Removes messages in a range that no longer exist on the server. */
  keepListed(first: number, last: number, listed: ReadonlySet<number>): void {
    for (const uid of this.#byUid.keys()) {
      if (uid >= first && uid <= last && !listed.has(uid)) this.#byUid.delete(uid);
    }
  }

  retryAll(): void {
    for (const uid of this.#byUid.keys()) this.request(uid);
  }

  due(): number[] {
    const now = Date.now();
    return this.list().flatMap(({ uid, retryAt }) =>
      isPauseOver(retryAt, LONGEST_RETRY_MS, now) ? [uid] : [],
    );
  }

  list(): FailedMessage[] {
    return [...this.#byUid.values()];
  }
}
