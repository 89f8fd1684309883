import { isPauseOver } from '../../kit/pause-over.ts';
import type { FailedMessage } from '../store/archive-folder-state.ts';

const FIRST_RETRY_MS = 60_000;
/** Some letters never arrive whole, and each try costs up to 30 MiB. */
const LONGEST_RETRY_MS = 3_600_000;

/** The messages of a folder that didn't arrive whole, the one to try next first. */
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

  /** Has the message tried at the next opportunity. */
  request(uid: number): void {
    this.#byUid.set(uid, { ...this.#byUid.get(uid), uid, retryAt: 0 });
  }

  delete(uid: number): void {
    this.#byUid.delete(uid);
  }

  /** Forgets the messages of a range that the server no longer has. */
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
