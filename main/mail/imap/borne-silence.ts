/** To keep a connection with signs of life more frequent than that costs more than to sign in anew. */
const SHORTEST_PAUSE_MS = 3_000;

/**
 * Learns how long a server keeps a connection that asks nothing. It should be half an hour. Some hang up after seconds, and
 * every look at the mailbox would need another sign-in.
 */
export class BorneSilence {
  /** How often a sign of life is needed to keep a connection; undefined where none is. */
  pauseMs: number | undefined;
  #last: { hungUpAt: number; silenceMs: number } | undefined;

  /** `began`: when the connection was left alone; `lastHeard`: when it asked something last. */
  noteHangUp(began: number, lastHeard: number): void {
    const now = Date.now();
    const silenceMs = now - lastHeard;
    const before = this.#last;
    this.#last = { hungUpAt: now, silenceMs };
    // A line that breaks ends connections too, but not two in a row after the same time.
    if (!before || began < before.hungUpAt) return;
    if (Math.abs(silenceMs - before.silenceMs) > 0.1 * silenceMs) return;
    const pauseMs = 0.7 * Math.min(silenceMs, before.silenceMs);
    this.pauseMs = pauseMs < SHORTEST_PAUSE_MS ? undefined : pauseMs;
  }
}
