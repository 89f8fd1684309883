import { offers, requireDesktopBridge } from '../kit/bridge.ts';
import { errorMessage } from '../kit/error-message.ts';
import { followsSavedFolder } from '../messages/refresh-mail.ts';
import { sanitizeUnreadCounts } from '../model/unread-counts.ts';
import type { Workspace } from '../workspace/workspace.ts';

const MINUTE = 60_000;
const DRAFTS_POLL_MS = 20_000;
const CONNECTIVITY_POLL_MS = 30_000;
const SEARCH_COMMIT_MS = 350;
const ARCHIVE_CHANGE_DELAY_MS = 2_000;
/** Coming back to the window fires several events at once. */
const LEAST_GAP_MS = 10_000;

/** Something that runs for as long as `reason` answers the same values, and anew when they change. */
type Task = {
  reason(workspace: Workspace): readonly unknown[] | undefined;
  run(workspace: Workspace, signal: AbortSignal): void;
};

export function runTasks(workspace: Workspace, ended: AbortSignal): void {
  const running = TASKS.map((task) => ({
    task,
    reason: undefined as readonly unknown[] | undefined,
    stop: () => {},
  }));
  const follow = () => {
    for (const entry of running) {
      const reason = entry.task.reason(workspace);
      if (sameValues(reason, entry.reason)) continue;
      const { stop } = entry;
      entry.reason = reason;
      entry.stop = () => {};
      stop();
      if (!reason || entry.reason !== reason) continue;
      const run = new AbortController();
      entry.stop = () => run.abort();
      entry.task.run(workspace, run.signal);
    }
  };
  const unsubscribe = workspace.subscribe(follow);
  ended.addEventListener('abort', () => {
    unsubscribe();
    for (const { stop } of running) stop();
  });
  follow();
}

function sameValues(a: readonly unknown[] | undefined, b: readonly unknown[] | undefined): boolean {
  if (!a || !b) return a === b;
  return a.length === b.length && a.every((value, index) => Object.is(value, b[index]));
}

const folderList: Task = {
  reason({ get }) {
    const { scope, demo, folderReload, reload, snapshot } = get();
    if (!scope.accountId || demo || !offers('listFolders')) return undefined;
    const account = snapshot.accounts.find(({ id }) => id === scope.accountId);
    // A refused change of a folder brings back what was there before it.
    const { failed } = snapshot.mailMutations;
    return [scope.accountId, folderReload, reload, failed, account?.cloudConnection?.methodEpoch];
  },
  run({ get, set }, signal) {
    const { accountId = '' } = get().scope;
    const load = oneAtATime(async () => {
      try {
        const folders = await requireDesktopBridge().listFolders(accountId);
        if (!signal.aborted) set({ folderList: { accountId, folders } });
      } catch (failure) {
        if (signal.aborted) return;
        const known = get().folderList;
        const folders = known?.accountId === accountId ? known.folders : [];
        set({ folderList: { accountId, folders, error: errorMessage(failure) } });
      }
    });
    const loadWhenSeen = () => !document.hidden && load();
    load();
    every(MINUTE, loadWhenSeen, signal);
    onArchiveChange(loadWhenSeen, signal);
  },
};

/** The feed tells the counts of the inboxes it lists; the other accounts are asked for theirs. */
const unreadCounts: Task = {
  reason({ get, view }) {
    const { snapshot, demo, appearance } = get();
    const { feedEnabled, accountsInView } = view();
    if (demo || appearance.railUnreadIndicator === 'off' || !offers('getInboxUnreadCounts')) return undefined;
    const covered = new Set(feedEnabled ? accountsInView.map(({ id }) => id) : []);
    const others = snapshot.accounts.map(({ id }) => id).filter((id) => !covered.has(id));
    return others.length > 0 ? others : undefined;
  },
  run(workspace, signal) {
    const accountIds = (this.reason(workspace) ?? []) as string[];
    const ask = oneAtATime(async () => {
      const counts = await requireDesktopBridge()
        .getInboxUnreadCounts(accountIds)
        .catch(() => ({}));
      if (signal.aborted) return;
      workspace.set({ inboxUnread: { ...workspace.get().inboxUnread, ...sanitizeUnreadCounts(counts) } });
    }, LEAST_GAP_MS);
    const askWhenSeen = () => !document.hidden && ask();
    askWhenSeen();
    every(MINUTE, askWhenSeen, signal);
    onReturn(askWhenSeen, signal);
    onArchiveChange(askWhenSeen, signal);
    window.addEventListener('online', askWhenSeen, { signal });
  },
};

/** Tells why copies are shown: there is no network, or the service doesn't answer. */
const connectivity: Task = {
  reason: ({ get }) => (get().feed.offlineAccounts.length > 0 ? [] : undefined),
  run({ get, set }, signal) {
    let newest = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;
    async function check() {
      newest += 1;
      const run = newest;
      clearTimeout(timer);
      if (!navigator.onLine) return set({ connectivityProblem: 'network' });
      if (get().connectivityProblem === 'network') set({ connectivityProblem: undefined });
      if (!offers('checkSyncConnectivity')) return;
      const reachable = await requireDesktopBridge()
        .checkSyncConnectivity()
        .catch(() => false);
      if (signal.aborted || run !== newest) return;
      set({ connectivityProblem: reachable ? undefined : 'server' });
      timer = setTimeout(check, CONNECTIVITY_POLL_MS);
    }
    window.addEventListener('online', check, { signal });
    window.addEventListener('offline', check, { signal });
    signal.addEventListener('abort', () => {
      clearTimeout(timer);
      set({ connectivityProblem: undefined });
    });
    void check();
  },
};

const sharedDrafts: Task = {
  reason: ({ get, view }) =>
    view().draftsView && get().snapshot.accounts.some((account) => account.sharedDrafts) ? [] : undefined,
  run({ refreshStateSnapshot, reporting }, signal) {
    const refresh = () => {
      if (!document.hidden) void reporting(refreshStateSnapshot());
    };
    refresh();
    every(DRAFTS_POLL_MS, refresh, signal);
    window.addEventListener('focus', refresh, { signal });
    window.addEventListener('online', refresh, { signal });
  },
};

const savedFolder: Task = {
  reason: (workspace) => (followsSavedFolder(workspace) ? [workspace.get().activeSearchId] : undefined),
  run({ get, refreshStateSnapshot }, signal) {
    const refresh = oneAtATime(() => refreshStateSnapshot().catch(() => {}), LEAST_GAP_MS);
    const refreshWhenSeen = () => !document.hidden && !get().savedSearchWork && refresh();
    every(MINUTE, refreshWhenSeen, signal);
    onReturn(refreshWhenSeen, signal);
  },
};

const searchCommit: Task = {
  reason({ get, view }) {
    const query = get().globalSearch?.query.trim();
    return query && view().searchTyping ? [query] : undefined;
  },
  run: ({ commitSearch }, signal) => after(SEARCH_COMMIT_MS, commitSearch, signal),
};

const toastEnd: Task = {
  reason: ({ get }) => (get().toast ? [get().toast, get().undo] : undefined),
  run({ get, set }, signal) {
    const { toast, undo } = get();
    after(
      undo?.text === toast ? 30_000 : toast.length > 80 ? 14_000 : 5_000,
      () => set({ toast: '' }),
      signal,
    );
  },
};

const TASKS: Task[] = [
  folderList,
  unreadCounts,
  connectivity,
  sharedDrafts,
  savedFolder,
  searchCommit,
  toastEnd,
];

function after(delay: number, run: () => void, signal: AbortSignal): void {
  const timer = setTimeout(run, delay);
  signal.addEventListener('abort', () => clearTimeout(timer));
}

function every(period: number, run: () => void, signal: AbortSignal): void {
  const timer = setInterval(run, period);
  signal.addEventListener('abort', () => clearInterval(timer));
}

function onReturn(run: () => void, signal: AbortSignal): void {
  window.addEventListener('focus', run, { signal });
  document.addEventListener('visibilitychange', run, { signal });
}

/** New mail reaches the archive first. While much is downloaded, one run stands for many changes. */
function onArchiveChange(run: () => void, signal: AbortSignal): void {
  let isWaiting = false;
  const unsubscribe = window.velmora?.onMailArchiveChanged?.(() => {
    if (isWaiting) return;
    isWaiting = true;
    after(
      ARCHIVE_CHANGE_DELAY_MS,
      () => {
        isWaiting = false;
        run();
      },
      signal,
    );
  });
  if (unsubscribe) signal.addEventListener('abort', unsubscribe);
}

/** Skips a call while the one before runs, or while it began less than `gap` ago. */
function oneAtATime(run: () => Promise<unknown>, gap = 0): () => void {
  let running = false;
  let lastStart = Number.NEGATIVE_INFINITY;
  return () => {
    if (running || Date.now() - lastStart < gap) return;
    running = true;
    lastStart = Date.now();
    void run().finally(() => {
      running = false;
    });
  };
}
