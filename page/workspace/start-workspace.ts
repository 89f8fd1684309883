/*
 * Ties the feed to the state: a change of the workspace hands the feed the current query and
 * accounts, and new unread counts flow back into the state. The returned function stops both.
 */
import { sanitizeUnreadCounts } from '../messages/message-keys.ts';
import type { Workspace } from './workspace.ts';

/** Brings the screen to life, and ends everything it started when it goes. */
export function startWorkspace(workspace: Workspace): () => void {
  const { get, set, view, feed } = workspace;
  let reported = get().feed.inboxUnread;
  const followFeed = () => {
    const { feedEnabled, listQuery, accountsInView } = view();
    feed.follow(feedEnabled ? listQuery : undefined, accountsInView, get().reload);
    const { inboxUnread } = get().feed;
    if (inboxUnread === reported) return;
    // Recorded before `set`, so a nested call through the subscription finds equal counts and
    // stops.
    reported = inboxUnread;
    set({ inboxUnread: { ...get().inboxUnread, ...sanitizeUnreadCounts(inboxUnread) } });
  };
  const unsubscribe = workspace.subscribe(followFeed);
  followFeed();
  void start(workspace);
  return () => {
    unsubscribe();
    feed.close();
  };
}

async function start({ refreshStateSnapshot, reporting, set }: Workspace): Promise<void> {
  // `reporting` catches a failure, so `starting` ends even then.
  if (window.velmora) await reporting(refreshStateSnapshot());
  set({ starting: false });
}
