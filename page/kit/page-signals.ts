import type { FeedDependencies } from '../messages/feed/message-feed.ts';

/** Time and the state of the window, as the browser tells them. */
export const browserPage: Omit<FeedDependencies, 'list' | 'publish'> = {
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
