import { setTimeout as delay } from 'node:timers/promises';
import { isServerRefusal } from '../../mail/imap/imap-failure.ts';

/** A server that is back answers most questions sooner. */
const PATIENCE_MS = 1_000;

/** Knows whose server did not answer when it was last asked. */
export class SilentServers {
  readonly #failures = new Map<string, unknown>();

  /** Learns from how a question to the server of an account ends. */
  async listen<Answer>(accountId: string, answer: Promise<Answer>, signal?: AbortSignal): Promise<Answer> {
    try {
      const answered = await answer;
      this.#failures.delete(accountId);
      return answered;
    } catch (error) {
      if (isServerRefusal(error)) this.#failures.delete(accountId);
      else if (!signal?.aborted) this.#failures.set(accountId, error);
      throw error;
    }
  }

  /** The same answer; but where none came the last time, it fails like then after a moment. */
  async orSoon<Answer>(accountId: string, answer: Promise<Answer>): Promise<Answer> {
    if (!this.#failures.has(accountId)) return answer;
    const failure = this.#failures.get(accountId);
    const patience = new AbortController();
    const over = delay(PATIENCE_MS, undefined, { signal: patience.signal }).then(() =>
      Promise.reject(failure),
    );
    try {
      return await Promise.race([answer, over]);
    } finally {
      over.catch(() => {});
      patience.abort();
    }
  }
}
