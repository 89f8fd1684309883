import type {
  GoogleCalendarEvent,
  GoogleCalendarMonthResult,
  GoogleCalendarState,
  GoogleCalendarTarget,
} from '../../../shared/calendar/google-calendar.ts';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { errorMessage } from '../../kit/process/error-message.ts';
import { createStore } from '../../kit/state/store.ts';

type GoogleAction = 'connect' | 'connect-sync' | 'import-client' | 'disconnect' | 'select';

type View = {
  /** Undefined before the first answer and after another user has signed in. */
  state: GoogleCalendarState | undefined;
  result: { month: string; answer: GoogleCalendarMonthResult } | undefined;
  working: GoogleAction | undefined;
  isLoading: boolean;
  actionError: string;
  loadError: string;
  /** Set while the list of calendars is open. */
  choosing: boolean;
  cancelling: boolean;
  /** Set after the browser was opened. The result is known only after the next request. */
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

/** The account that a state belongs to, for later requests. */
export function googleCalendarTarget(
  state: GoogleCalendarState | undefined,
): GoogleCalendarTarget | undefined {
  if (state?.source === 'local') return { source: 'local' };
  return state?.syncOwner === undefined ? undefined : { source: 'sync', syncOwner: state.syncOwner };
}

/** The state of Google Calendar for the settings, or with a month also the events. */
export function createGoogleCalendar(firstMonth?: string) {
  const store = createStore<View>(NOTHING);
  const { get, set } = store;
  let month = firstMonth;
  let newestLoad = 0;
  /** Undefined until the sync user is known. */
  let owner: { email: string | undefined } | undefined;
  let ownerGeneration = 0;
  let newestOwnerLook = 0;

  /** Adds the shown account to a request. */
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
    /** Returns false if the answer is outdated. */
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

  /** Clears the events as soon as another sync user signs in. */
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
    /** Keeps the state up to date until the returned function is called. */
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
      // For an account of this computer, no question to the sync service is needed.
      void load(get().state?.source === 'local' ? targeted() : {});
    },
    refresh(): void {
      set({ actionError: '' });
      void load();
    },
    /** Shows a changed event at once, because reloading the month may take long. */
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
    /** `target` is the account that the user confirmed. */
    disconnect: (target: GoogleCalendarTarget | undefined) =>
      run('disconnect', () => requireDesktopBridge().disconnectGoogleCalendar(target)),
    save: (calendarIds: string[]) =>
      run('select', () => requireDesktopBridge().setGoogleCalendarSelection({ calendarIds, ...targeted() })),
  };
}

export type GoogleCalendar = ReturnType<typeof createGoogleCalendar>;

/** A constant, so that an empty month isn't redrawn. */
const NO_EVENTS: GoogleCalendarMonthResult['events'] = [];

/** The events and the status of one month. */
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

export const rightsText = ({ canEdit }: GoogleCalendarState): string =>
  canEdit === true ? 'Редактирование разрешено' : 'Только чтение';
