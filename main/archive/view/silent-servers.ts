import { setTimeout as delay } from 'node:timers/promises';
import { refusalOf } from '../../kit/mail-refusal.ts';

/** A server that works again answers most requests within this time. */
const PATIENCE_MS = 1_000;
/** A slow but working server answers at least one request within this time. */
const SILENCE_MS = 20_000;

/** Remembers which accounts' servers didn't answer the last request. */
export class SilentServers {
  readonly #failures = new Map<string, unknown>();
  /** The time spent waiting without any answer, in milliseconds. */
  readonly #waited = new Map<string, number>();

  /** Records whether the server of an account answers. */
  async listen<Answer>(accountId: string, answer: Promise<Answer>, signal?: AbortSignal): Promise<Answer> {
    const askedAt = Date.now();
    try {
      const answered = await answer;
      this.#noteAnswer(accountId);
      return answered;
    } catch (error) {
      if (refusalOf(error)) this.#noteAnswer(accountId);
      else {
        const waited = (this.#waited.get(accountId) ?? 0) + Date.now() - askedAt;
        this.#waited.set(accountId, waited);
        // Cancelled requests add up: without this, each new search would wait for a silent server from the beginning.
        if (!signal?.aborted || waited >= SILENCE_MS) this.#failures.set(accountId, error);
      }
      throw error;
    }
  }

  #noteAnswer(accountId: string): void {
    this.#failures.delete(accountId);
    this.#waited.delete(accountId);
  }

  /** Waits for the answer. If the server didn't answer the last time, it fails after a second with the earlier error. */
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
