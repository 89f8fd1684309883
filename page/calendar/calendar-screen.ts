import type { CalendarCopyPreview, ListedCalendarEvent } from '../../shared/calendar/calendar-event.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { singleAction } from '../kit/state/single-action.ts';
import { createStore } from '../kit/state/store.ts';
import { type CalendarEventForm, fromEventForm, toEventForm } from './event-form.ts';
import { formatCalendarImportSummary } from './import-summary.ts';
import { currentMonth, dayOf, localDay, monthOf } from './months.ts';

type Editor = { form: CalendarEventForm; edited: ListedCalendarEvent };
/** The day to scroll to once its events are loaded. With an id, the event gets the focus. */
export type AgendaGoal = { day: string; id?: string };

type State = {
  month: string;
  /** The user's own events of the month, as far as they are loaded. */
  events: readonly ListedCalendarEvent[];
  isLoading: boolean;
  /** The reason why the month may be outdated. */
  loadError: string;
  isBusy: boolean;
  error: string;
  notice: string;
  goal: AgendaGoal | undefined;
  editor: Editor | undefined;
  copy: CalendarCopyPreview | undefined;
};

/** The state and actions of the calendar. `initialStart` is a day or time in the month to open. */
export function createCalendarScreen({
  initialStart,
  initialNotice = '',
}: {
  initialStart?: string;
  initialNotice?: string;
}) {
  const store = createStore<State>({
    month: initialStart ? monthOf(initialStart) : currentMonth(),
    events: [],
    isLoading: true,
    loadError: '',
    isBusy: false,
    error: '',
    notice: initialNotice,
    goal: { day: dayOf(initialStart ?? new Date().toISOString()) },
    editor: undefined,
    copy: undefined,
  });
  const { get, set } = store;
  const run = singleAction(store);
  let generation = 0;

  /** Loads the stored events first, then changes from other devices. */
  async function load(): Promise<void> {
    generation += 1;
    const own = generation;
    const { month } = get();
    const { listCalendarEvents } = requireDesktopBridge();
    set({ isLoading: true });
    const latest = listCalendarEvents({ month }).then(
      (events) => ({ events, loadError: '' }),
      (error: unknown) => ({ loadError: errorMessage(error) }),
    );
    const known = await listCalendarEvents({ month, cacheOnly: true }).catch(() => undefined);
    if (own === generation && known) set({ events: known });
    const answer = await latest;
    if (own === generation) set({ ...answer, isLoading: false });
  }

  /** `events` is the month after a change by the user. */
  function showMonth(month: string, events = get().events): void {
    if (month === get().month) set({ events });
    else set({ month, events: [], loadError: '' });
    void load();
  }
  const othersThan = (id: string) => get().events.filter((event) => event.id !== id);

  return {
    get,
    subscribe: store.subscribe,
    /** Keeps the month up to date until the returned function is called. */
    follow(): () => void {
      void load();
      const reload = () => void load();
      window.addEventListener('focus', reload);
      window.addEventListener('online', reload);
      return () => {
        window.removeEventListener('focus', reload);
        window.removeEventListener('online', reload);
        generation += 1;
      };
    },
    changeMonth(month: string): void {
      const today = localDay(new Date());
      set({ error: '', goal: monthOf(today) === month ? { day: today } : undefined });
      showMonth(month);
    },

    tell: (notice: string) => set({ notice, error: '' }),
    fail: (error: string) => set({ notice: '', error }),
    showChanged(start: string, notice: string): void {
      set({ notice, error: '', goal: { day: dayOf(start) } });
      showMonth(monthOf(start));
    },

    open: (edited: ListedCalendarEvent) => set({ editor: { form: toEventForm(edited), edited }, error: '' }),
    /** Returns to the month, unless an action is running. */
    back(): void {
      if (!get().isBusy) set({ editor: undefined, copy: undefined, error: '' });
    },
    /** `closeForm` closes the form of a new event. */
    save: (form: CalendarEventForm, edited: ListedCalendarEvent | undefined, closeForm?: () => void) =>
      run(async () => {
        const event = fromEventForm(form, edited);
        const saved = await requireDesktopBridge()
          .saveCalendarEvent({ ...event, ...(edited && { id: edited.id, base: edited }) })
          .catch((error: unknown) => {
            // Another device may have changed the event.
            void load();
            throw error;
          });
        // The form closes first, because closing it restores the focus to its opener.
        closeForm?.();
        set({
          editor: undefined,
          notice: edited ? 'Событие изменено' : 'Событие добавлено',
          goal: { day: dayOf(saved.start), id: saved.id },
        });
        showMonth(monthOf(saved.start), [...othersThan(saved.id), { ...edited, ...saved }]);
      }),
    remove: ({ id }: ListedCalendarEvent) =>
      run(async () => {
        await requireDesktopBridge().deleteCalendarEvent(id);
        set({ editor: undefined, notice: 'Событие удалено' });
        showMonth(get().month, othersThan(id));
      }),

    importFile: () =>
      run(async () => {
        const result = await requireDesktopBridge().importCalendarFile();
        if (!result) return;
        const { firstStart } = result;
        set({
          notice: formatCalendarImportSummary(result),
          goal: firstStart ? { day: dayOf(firstStart) } : undefined,
        });
        showMonth(firstStart ? monthOf(firstStart) : get().month);
      }),

    askToCopy: () =>
      run(async () => {
        const copy = await requireDesktopBridge().previewCalendarCopy();
        if (copy.eventCount > 0) set({ copy });
        else set({ notice: 'Локальных событий для копирования нет.' });
      }),
    copyToShared: (preview: CalendarCopyPreview) =>
      run(async () => {
        const { copied, skipped } = await requireDesktopBridge().copyLocalCalendar(preview);
        const known = skipped === 0 ? '' : ` · Уже в общем календаре: ${skipped}`;
        set({ copy: undefined, notice: `Скопировано событий: ${copied}${known}` });
        showMonth(get().month);
      }),
  };
}

export type CalendarScreen = ReturnType<typeof createCalendarScreen>;
