import { setTimeout as delay } from 'node:timers/promises';
import { isServerRefusal } from '../../mail/imap/imap-failure.ts';

/** A server that is back answers most questions sooner. */
const PATIENCE_MS = 1_000;
/** A slow server that is there answers some question within this time. */
const SILENCE_MS = 20_000;

/** Knows whose server did not answer when it was last asked. */
export class SilentServers {
  readonly #failures = new Map<string, unknown>();
  /** How long its answers have been waited for in vain, in milliseconds. */
  readonly #waited = new Map<string, number>();

  /** Learns from how a question to the server of an account ends. */
  async listen<Answer>(accountId: string, answer: Promise<Answer>, signal?: AbortSignal): Promise<Answer> {
    const askedAt = Date.now();
    try {
      const answered = await answer;
      this.#noteAnswer(accountId);
      return answered;
    } catch (error) {
      if (isServerRefusal(error)) this.#noteAnswer(accountId);
      else {
        const waited = (this.#waited.get(accountId) ?? 0) + Date.now() - askedAt;
        this.#waited.set(accountId, waited);
        // Who gives up one search for another would else wait from the beginning each time.
        if (!signal?.aborted || waited >= SILENCE_MS) this.#failures.set(accountId, error);
      }
      throw error;
    }
  }

  #noteAnswer(accountId: string): void {
    this.#failures.delete(accountId);
    this.#waited.delete(accountId);
  }

  /** Waits for the answer. Where none came the last time, it fails like then after a moment. */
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
