/** Time and the state of the window. Tests let them pass and change as they need. */
export type PageSignals = {
  now(): number;
  /** Runs something later; answers a function that prevents it. */
  after(delay: number, run: () => void): () => void;
  isHidden(): boolean;
  /** Reports until `signal` ends: the user came back to the page, the network is back, the archive changed. */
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
