/** The clock and the state of the window. Tests control them. */
export type PageSignals = {
  now(): number;
  /** Runs a function later. The returned function cancels it. */
  after(delay: number, run: () => void): () => void;
  isHidden(): boolean;
  /** Reports until `signal` ends that the user returned, the network is back or the archive changed. */
  watchPage(events: { shown(): void; online(): void; archiveChanged(): void }, signal: AbortSignal): void;
};

export const browserPage: PageSignals = {
  now: () => Date.now(),
  after(delay, run) {
    const timer = setTimeout(run, delay);
    return () => clearTimeout(timer);
  },
  isHidden: () => document.hidden,
  watchPage({ shown, online, archiveChanged }, signal) {
    window.addEventListener('focus', shown, { signal });
    document.addEventListener('visibilitychange', shown, { signal });
    window.addEventListener('online', online, { signal });
    const unsubscribe = window.velmora?.onMailArchiveChanged?.(archiveChanged);
    if (unsubscribe) signal.addEventListener('abort', unsubscribe);
  },
};
