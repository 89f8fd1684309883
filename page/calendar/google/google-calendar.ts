import type {
  GoogleCalendarEvent,
  GoogleCalendarMonthResult,
  GoogleCalendarState,
  GoogleCalendarTarget,
} from '../../../shared/calendar/google-calendar.ts';
import { requireDesktopBridge } from '../../kit/bridge.ts';
import { errorMessage } from '../../kit/error-message.ts';
import { createStore } from '../../kit/store.ts';

type GoogleAction = 'connect' | 'connect-sync' | 'import-client' | 'disconnect' | 'select';

type View = {
  /** Undefined until the first answer, and after another user has signed in. */
  state: GoogleCalendarState | undefined;
  result: { month: string; answer: GoogleCalendarMonthResult } | undefined;
  working: GoogleAction | undefined;
  isLoading: boolean;
  actionError: string;
  loadError: string;
  /** The list of calendars to choose from is open. */
  choosing: boolean;
  cancelling: boolean;
  /** The user has been sent to the browser, and only a later look tells what came of it. */
  browserNotice: boolean;
};

const NOTHING: View = {
  state: undefined,
  result: undefined,
  working: undefined,
  isLoading: false,
  actionError: '',
  loadError: '',
  choosing: false,
  cancelling: false,
  browserNotice: false,
};

/** Which Google Calendar a state came from, for the requests that follow it. */
export function googleCalendarTarget(
  state: GoogleCalendarState | undefined,
): GoogleCalendarTarget | undefined {
  if (state?.source === 'local') return { source: 'local' };
  return state?.syncOwner === undefined ? undefined : { source: 'sync', syncOwner: state.syncOwner };
}

/** Google Calendar as a screen shows it: its settings, or with a month also that month's events. */
export function createGoogleCalendar(firstMonth?: string) {
  const store = createStore<View>(NOTHING);
  const { get, set } = store;
  let month = firstMonth;
  let newestLoad = 0;
  /** Undefined until it is first known who is signed in. */
  let owner: { email: string | undefined } | undefined;
  let ownerGeneration = 0;
  let newestOwnerLook = 0;

  /** The part of a request that names the calendar on show. */
  const targeted = () => {
    const target = googleCalendarTarget(get().state);
    return target ? { target } : {};
  };

  function applyState(state: GoogleCalendarState): void {
    const isConnected = state.source === 'sync' && state.status === 'connected';
    set({ state, ...(isConnected && { browserNotice: false }) });
  }

  async function load(known: { target?: GoogleCalendarTarget } = {}): Promise<void> {
    if (get().working) return;
    newestLoad += 1;
    const number = newestLoad;
    const own = month;
    const bridge = requireDesktopBridge();
    set({ isLoading: true, loadError: '' });
    /** False when something newer has taken its place. */
    function show(answer: GoogleCalendarMonthResult): boolean {
      if (number !== newestLoad || !own) return false;
      applyState(answer.state);
      set({ result: { month: own, answer } });
      return answer.state.status === 'connected';
    }
    try {
      if (!own) {
        const state = await bridge.getGoogleCalendarState();
        if (number === newestLoad) applyState(state);
      } else if (show(await bridge.getGoogleCalendarMonth({ month: own, ...known }))) {
        show(await bridge.refreshGoogleCalendar({ month: own, ...targeted() }));
      }
    } catch (error) {
      if (number === newestLoad) set({ loadError: errorMessage(error) });
    }
    if (number === newestLoad) set({ isLoading: false });
  }

  async function run(working: GoogleAction, action: () => Promise<GoogleCalendarState>): Promise<void> {
    if (get().working) return;
    newestLoad += 1;
    const generation = ownerGeneration;
    set({ working, isLoading: false, actionError: '' });
    try {
      const state = await action();
      if (generation === ownerGeneration) finish(working, state);
    } catch (error) {
      if (generation === ownerGeneration) set({ actionError: errorMessage(error) });
    }
    set({ working: undefined, cancelling: false });
    void load();
  }

  function finish(action: GoogleAction, state: GoogleCalendarState): void {
    if (action === 'connect-sync') {
      set({ browserNotice: true });
      return;
    }
    set({ result: undefined });
    applyState(state);
    if (action !== 'connect') set({ choosing: false });
    else if (state.status === 'connected') set({ choosing: state.selectedIds.length === 0 });
  }

  /** Nothing of one sync user may be seen under another. */
  async function watchOwner(): Promise<void> {
    newestOwnerLook += 1;
    const number = newestOwnerLook;
    const { sync } = await requireDesktopBridge().getState();
    if (number !== newestOwnerLook) return;
    const before = owner;
    owner = { email: sync.connected ? sync.email : undefined };
    if (!before || before.email === owner.email) return;
    ownerGeneration += 1;
    newestLoad += 1;
    set({ state: undefined, result: undefined, choosing: false, browserNotice: false, actionError: '' });
    void load();
  }

  const openSync = () => {
    const { syncOwner } = get().state ?? {};
    if (!syncOwner) return;
    void run('connect-sync', () => requireDesktopBridge().openGoogleCalendarInBrowser({ syncOwner }));
  };

  return {
    get,
    subscribe: store.subscribe,
    targeted,
    /** Keeps it up to date until the returned function is called. */
    follow(): () => void {
      const ownerMayChange = () => void watchOwner().catch(() => {});
      ownerMayChange();
      void load();
      const reload = () => void load();
      window.addEventListener('focus', reload);
      const stop = requireDesktopBridge().onAccountsChanged(ownerMayChange);
      return () => {
        window.removeEventListener('focus', reload);
        stop();
        newestLoad += 1;
        newestOwnerLook += 1;
      };
    },
    showMonth(next: string): void {
      if (next === month) return;
      month = next;
      // What this computer holds needs no question to the sync service, which may be slow to answer or away.
      void load(get().state?.source === 'local' ? targeted() : {});
    },
    refresh(): void {
      set({ actionError: '' });
      void load();
    },
    /** A changed event is seen at once; the whole month may be long in coming. */
    showChanged(event: GoogleCalendarEvent): void {
      const { result } = get();
      if (!result) return;
      const events = result.answer.events.map((known) => (known.id === event.id ? event : known));
      set({ result: { ...result, answer: { ...result.answer, events } } });
    },
    setChoosing: (choosing: boolean) => set({ choosing }),

    openSync,
    connect(): void {
      const target = googleCalendarTarget(get().state);
      if (target?.source === 'sync') openSync();
      else void run('connect', () => requireDesktopBridge().connectGoogleCalendar(target));
    },
    async cancel(): Promise<void> {
      const { working, cancelling } = get();
      if (working !== 'connect' || cancelling) return;
      set({ cancelling: true });
      await requireDesktopBridge()
        .cancelGoogleCalendarConnection()
        .catch((error) => set({ actionError: errorMessage(error), cancelling: false }));
    },
    importClient: () => run('import-client', () => requireDesktopBridge().importGoogleCalendarClient()),
    /** `target` is the one that the user was asked about. */
    disconnect: (target: GoogleCalendarTarget | undefined) =>
      run('disconnect', () => requireDesktopBridge().disconnectGoogleCalendar(target)),
    save: (calendarIds: string[]) =>
      run('select', () => requireDesktopBridge().setGoogleCalendarSelection({ calendarIds, ...targeted() })),
  };
}

export type GoogleCalendar = ReturnType<typeof createGoogleCalendar>;

/** Always the same list, so that the month isn't drawn anew for nothing. */
const NO_EVENTS: GoogleCalendarMonthResult['events'] = [];

/** What a month shows of Google, and how it stands with it. */
export function monthOf({ state, result, ...view }: View, month: string) {
  const answer = result?.month === month ? result.answer : undefined;
  const isConnected = state?.status === 'connected';
  return {
    events: (isConnected && answer?.events) || NO_EVENTS,
    updatedAt: answer?.updatedAt,
    stale: answer?.stale === true || (view.loadError !== '' && answer?.updatedAt !== undefined),
    error: view.actionError || view.loadError || (answer?.error ?? ''),
  };
}

/** What the user may do here, in words. */
export const rightsText = ({ canEdit }: GoogleCalendarState): string =>
  canEdit === true ? 'Редактирование разрешено' : 'Только чтение';
