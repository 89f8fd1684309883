/*
 * Shows one month of local, shared and Google events, with the bar for changing the month,
 * notices, and the editors on top. A screen store holds the month, the goal and the open editor,
 * and the dialog redraws as the store changes. The Google helpers are created once and report back
 * to the same store through callbacks, so a change made in either place ends up as a notice or
 * goal in the one agenda. All of it is rebuilt when the sync user changes.
 */
import { Calendar, CalendarPlus, ChevronLeft, ChevronRight, Copy, Plus } from 'lucide-react';
import { useCallback, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { EmptyState } from '../kit/lists/empty-state.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { Agenda } from './agenda.tsx';
import { type AgendaEvent, isGoogleEvent } from './agenda-days.ts';
import { type CalendarScreen, createCalendarScreen } from './calendar-screen.ts';
import { CopyToSharedDialog } from './copy-to-shared-dialog.tsx';
import { EventEditor } from './event-editor.tsx';
import { GoogleCalendarAgendaCard } from './google/google-agenda-card.tsx';
import { createGoogleCreations } from './google/google-creations.ts';
import { GoogleEventDialogs } from './google/google-event-dialogs.tsx';
import { createGoogleEvents } from './google/google-events.ts';
import { NewEventEditor } from './google/new-event-editor.tsx';
import { PendingCreations } from './google/pending-creations.tsx';
import { useGoogleCalendar } from './google/use-google-calendar.ts';
import { addMonths, currentMonth, FIRST_MONTH, formatMonth, LAST_MONTH } from './months.ts';
import './calendar.css';

/** Each sync user has a separate calendar. */
export default function CalendarDialog({ request, ...props }: DialogProps<'calendar'>) {
  const { syncOwner } = useWorkspace().view;
  // Keeps the user of the first render, because useState ignores its argument afterwards.
  const [opener] = useState(syncOwner);
  // `place` is the request without its notice.
  const { initialNotice, ...place } = request;
  // The request belongs to the user who opened the calendar; another one gets only the month.
  return <MonthDialog key={syncOwner} {...props} request={syncOwner === opener ? request : place} />;
}

function MonthDialog({ workspace, request, onClose }: DialogProps<'calendar'>) {
  // Created once per mount, so a later `request` has no effect unless the key changes too.
  const [screen] = useState(() => createCalendarScreen(request));
  const state = useSyncExternalStore(screen.subscribe, screen.get);
  // The month is also the agenda's key: another month mounts a new agenda, with no memory of
  // earlier scrolling.
  const { month, events, isLoading, isBusy, notice, goal, editor, copy } = state;
  // What `follow` returns becomes the effect's cleanup.
  useEffect(() => screen.follow(), [screen]);
  const google = useGoogleCalendar(month);
  // Made in the first render and then kept, so it holds the google.calendar of that render.
  const [googleEvents] = useState(() =>
    createGoogleEvents({
      google: google.calendar,
      // A function rather than the value, because the helper outlives the month in which it was
      // created.
      month: () => screen.get().month,
      tell: screen.tell,
      changed: screen.showChanged,
    }),
  );
  const { syncOwner } = useWorkspace().view;
  // The captured syncOwner can't grow stale: another user gets a new MonthDialog through the key.
  const [creations] = useState(() =>
    createGoogleCreations({
      google: google.calendar,
      syncOwner,
      // Read at the time of the call, for the same reason as above.
      month: () => screen.get().month,
      created: screen.showChanged,
      refused: screen.fail,
    }),
  );
  useEffect(() => creations.follow(), [creations]);
  // Agenda is memoized and groups its days by this array. A new array at each render would sort up
  // to thousands of events again and rerun the scrolling to the goal.
  const all = useMemo(() => [...events, ...google.events], [events, google.events]);
  /** An older notice doesn't belong to the event that is being opened. */
  const forgetNews = useCallback(() => screen.tell(''), [screen]);
  // Kept stable for the memoized Agenda, like the array above.
  const openRow = useCallback(
    (event: AgendaEvent) => {
      // Local and shared events open in the screen's editor; Google events have dialogs of their
      // own, and the notice is cleared here before they open.
      if (!isGoogleEvent(event)) return screen.open(event);
      forgetNews();
      googleEvents.open(event);
    },
    [forgetNews, googleEvents, screen],
  );

  // The order matters: the screen steps back first, and only then does the form for the new event
  // open.
  function openNew() {
    // An older error doesn't belong to the new event.
    screen.back();
    creations.openNew();
  }

  // The editor and the copy dialog show their own errors.
  const error = editor || copy ? '' : state.error || state.loadError;
  // The import takes precedence when a month is loading as well. While either text shows, the
  // empty state is held back, since events may still arrive.
  const progress = isBusy ? 'Импортируем события…' : isLoading ? 'Открываем календарь…' : '';

  return (
    <>
      <Modal
        title="Календарь"
        wide
        tall
        startsAtCross
        onClose={() => {
          // During an import, requests to close are ignored rather than queued: the user has to
          // close again afterwards.
          if (!isBusy) onClose();
        }}
        tools={<MonthBar screen={screen} month={month} busy={isBusy} onNew={openNew} />}
        footer={
          <>
            <div className="start">
              <button type="button" className="button plain" disabled={isBusy} onClick={screen.importFile}>
                <CalendarPlus />
                Импорт .ics
              </button>
              <button type="button" className="button plain" disabled={isBusy} onClick={screen.askToCopy}>
                <Copy />
                Скопировать локальные события
              </button>
            </div>
            {progress && <ProgressLine>{progress}</ProgressLine>}
          </>
        }
      >
        <GoogleCalendarAgendaCard
          google={google.calendar}
          month={month}
          disabled={isBusy}
          onOpenSettings={() => workspace.openSettings('calendars', month)}
        />
        <PendingCreations creations={creations} state={google.state} disabled={isBusy} onOpen={forgetNews} />
        {(error || notice) && (
          // Measured at each render, because the text may have more lines.
          <div className="calendar-news" ref={(news) => tellHeight(news)}>
            {error && <InlineError>{error}</InlineError>}
            {notice && (
              <p className="status-line" role="status">
                <span>{notice}</span>
              </p>
            )}
          </div>
        )}
        {all.length > 0 && (
          <Agenda
            key={month}
            month={month}
            events={all}
            isComplete={!isLoading && !google.isLoading}
            disabled={isBusy}
            onOpen={openRow}
            colorOf={google.colorOf}
            goal={goal}
          />
        )}
        {all.length === 0 && !progress && !error && !google.isLoading && (
          <EmptyState icon={Calendar}>На этот месяц событий нет.</EmptyState>
        )}
      </Modal>
      <NewEventEditor creations={creations} screen={screen} state={google.state} />
      <GoogleEventDialogs events={googleEvents} state={google.state} />
      {editor && <EventEditor screen={screen} initial={editor.form} edited={editor.edited} />}
      {copy && <CopyToSharedDialog screen={screen} copy={copy} />}
    </>
  );
}

/** The sticky dates of the agenda stay below this line. */
function tellHeight(news: HTMLElement | null): void {
  // Set on the parent, because a custom property is inherited downwards and the agenda is a
  // sibling of the news, not its child. React also calls this with null when the element goes
  // away.
  news?.parentElement?.style.setProperty('--news-height', `${news.offsetHeight}px`);
}

type MonthBarProps = { screen: CalendarScreen; month: string; busy: boolean; onNew: () => void };

/**
 * Keeps no month of its own: each button asks the screen for one, and the result comes back as a
 * prop. The arrows stop at FIRST_MONTH and LAST_MONTH, and everything is disabled during an
 * import.
 */
function MonthBar({ screen, month, busy, onNew }: MonthBarProps) {
  // Worked out at each render, so a calendar left open past the end of a month offers the new one
  // when it next redraws.
  const today = currentMonth();
  return (
    <div className="month-bar">
      <IconButton
        label="Предыдущий месяц"
        disabled={busy || month === FIRST_MONTH}
        onClick={() => screen.changeMonth(addMonths(month, -1))}
      >
        <ChevronLeft />
      </IconButton>
      <h3 aria-live="polite">{formatMonth(month)}</h3>
      <IconButton
        label="Следующий месяц"
        disabled={busy || month === LAST_MONTH}
        onClick={() => screen.changeMonth(addMonths(month, 1))}
      >
        <ChevronRight />
      </IconButton>
      <button
        type="button"
        className="button"
        disabled={busy || month === today}
        onClick={() => screen.changeMonth(today)}
      >
        Сегодня
      </button>
      <button type="button" className="button primary" disabled={busy} onClick={onNew}>
        <Plus />
        Новое событие
      </button>
    </div>
  );
}
