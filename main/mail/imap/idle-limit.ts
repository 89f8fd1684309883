/** More frequent keep-alives would cost more than signing in again. */
const SHORTEST_PAUSE_MS = 3_000;

/**
 * Learns how long a server keeps an idle connection. The standard requires half an hour, but some servers close it
 * after seconds, and then every check of the mailbox would need a new sign-in.
 */
export class IdleLimit {
  /** The interval for keep-alives; undefined if none are needed. */
  pauseMs: number | undefined;
  #last: { hungUpAt: number; silenceMs: number } | undefined;

  /** `began` is the time when the connection became idle, `lastHeard` that of its last command. */
  noteHangUp(began: number, lastHeard: number): void {
    const now = Date.now();
    const silenceMs = now - lastHeard;
    const before = this.#last;
    this.#last = { hungUpAt: now, silenceMs };
    // Network failures also close connections, but hardly twice in a row after the same time.
    if (!before || began < before.hungUpAt) return;
    if (Math.abs(silenceMs - before.silenceMs) > 0.1 * silenceMs) return;
    const pauseMs = 0.7 * Math.min(silenceMs, before.silenceMs);
    this.pauseMs = pauseMs < SHORTEST_PAUSE_MS ? undefined : pauseMs;
  }
}
