/*
 * Lists a month's events day by day and brings the goal, a day or one event, into view. agendaDays
 * sorts and groups the events, Day draws each group in blocks, and useGoal scrolls after each
 * relevant change. The scrolling repeats while calendars are still answering and stops once all
 * have answered or the user has scrolled.
 */
import { memo, type RefObject, useLayoutEffect, useMemo, useRef } from 'react';
import { handleRowKeys, LongListBlocks } from '../kit/lists/long-list.tsx';
import { type AgendaDay, type AgendaEvent, agendaDays, isGoogleEvent } from './agenda-days.ts';
import type { AgendaGoal } from './calendar-screen.ts';
import { formatAgendaDay, formatEventTimeRange, isOver } from './event-time.ts';
import { localDay } from './months.ts';

/** Large blocks, because a month may have 20,000 events. */
const BLOCK_SIZE = 60;

type Props = {
  month: string;
  events: readonly AgendaEvent[];
  /** Set when every calendar has answered. */
  isComplete: boolean;
  /**
   * While true, rows can't be clicked and the goal has to wait.
   */
  disabled: boolean;
  onOpen: (event: AgendaEvent) => void;
  /** The colour of a Google calendar. */
  colorOf: (calendarId: string) => string;
  goal: AgendaGoal | undefined;
};

/** The events of a month, day by day. Only rows near the visible part are drawn. */
export const Agenda = memo(function Agenda(props: Props) {
  const { month, events, disabled, onOpen, colorOf, goal } = props;
  const place = useRef<HTMLElement>(null);
  const days = useMemo(() => agendaDays(events, month), [events, month]);
  // The goal's own day or, if nothing begins on it, the next day that has events, or else the last
  // one. With events on 3 and 20 March, a goal of 5 March leads to 20 March. The empty day of
  // continuing events sorts before every date.
  const goalDay = goal && (days.find(({ day }) => day >= goal.day) ?? days.at(-1));
  useGoal(place, goalDay ? days.indexOf(goalDay) : -1, props);
  // One instant for all rows of a render, so that they agree on what is over.
  const now = new Date();
  return (
    <section ref={place} className="agenda" aria-label="События месяца" onKeyDown={handleRowKeys}>
      {days.map((day) => (
        <Day
          key={day.day}
          {...{ day, now, disabled, onOpen, colorOf }}
          isInSight={day.isFirst || day === goalDay}
        />
      ))}
    </section>
  );
});

/** Scrolls to the goal's day and focuses its event, once per goal. */
function useGoal(
  place: RefObject<HTMLElement | null>,
  dayIndex: number,
  { events, isComplete, disabled, goal }: Props,
): void {
  // Goals are compared by identity: a new object is pursued afresh even if it names the same day.
  // A ref is enough, since nothing drawn depends on it.
  const shown = useRef<{ goal: AgendaGoal; scrolledTo: number; isSettled: boolean }>(undefined);
  // A layout effect, so that the list is already scrolled when the browser paints it.
  useLayoutEffect(() => {
    const day = place.current?.children[dayIndex];
    const body = day?.closest('.modal-body');
    // A goal with an id waits until its event is among those loaded.
    const isThere = goal?.id === undefined || events.some(({ id }) => id === goal.id);
    // A disabled button can't take the focus. The effect runs again when `disabled` changes.
    if (!goal || !day || !body || !isThere || disabled) return;
    const before = shown.current?.goal === goal ? shown.current : undefined;
    // Events loaded later move the day. It is scrolled to again, unless the user has scrolled meanwhile.
    const isSettled = before !== undefined && (before.isSettled || body.scrollTop !== before.scrolledTo);
    if (!isSettled) {
      // On a day with hundreds of events the row may not be drawn yet.
      const row = goal.id !== undefined && day.querySelector(`[data-event="${CSS.escape(goal.id)}"]`);
      const target = row || day;
      // Centring a target taller than the dialog would put its beginning out of sight.
      const isTall = target.clientHeight > body.clientHeight;
      target.scrollIntoView({ block: isTall ? 'start' : 'center' });
      // Only the first scroll for a goal moves the focus; later ones would take it from wherever
      // the user has gone since.
      if (goal.id !== undefined && !before && target instanceof HTMLElement) target.focus();
    }
    // The position is read back after scrolling, because the browser stops at the ends of the
    // list. If it was 300 and is 340 at the next run, the user has scrolled.
    shown.current = { goal, scrolledTo: body.scrollTop, isSettled: isSettled || isComplete };
  }, [place, dayIndex, events, isComplete, disabled, goal]);
}

type DayProps = Pick<Props, 'disabled' | 'onOpen' | 'colorOf'> & {
  day: AgendaDay;
  now: Date;
  isInSight: boolean;
};

function Day({ day: { day, goesOn, events }, now, isInSight, disabled, onOpen, colorOf }: DayProps) {
  const label = goesOn ? 'Продолжается' : formatAgendaDay(day);
  // One event that isn't over keeps the whole day from being dimmed.
  const isPast = events.every((event) => isOver(event, now));
  const name = !goesOn && day === localDay(now) ? 'agenda-day today' : 'agenda-day';
  return (
    <div className={isPast ? `${name} over` : name} tabIndex={-1}>
      <p className="agenda-date" aria-hidden="true">
        <b>{label}</b>
      </p>
      <div role="list" className="agenda-events">
        <LongListBlocks items={events} drawFirst={isInSight} blockSize={BLOCK_SIZE}>
          {(event) => (
            <li key={event.id}>
              <button
                type="button"
                className={isOver(event, now) ? 'agenda-row over' : 'agenda-row'}
                data-event={event.id}
                disabled={disabled}
                onClick={() => onOpen(event)}
              >
                <span className="visually-hidden">{label}</span>
                <span
                  className={markOf(event)}
                  style={isGoogleEvent(event) ? { '--chip': colorOf(event.calendarId) } : undefined}
                >
                  <b>{event.title}</b>
                  <small>
                    <time>{formatEventTimeRange(event)}</time>
                    {event.location && ` · ${event.location}`}
                  </small>
                </span>
                <small className="agenda-source">{sourceOf(event)}</small>
              </button>
            </li>
          )}
        </LongListBlocks>
      </div>
    </div>
  );
}

/**
 * The Google check comes first, because sharedCalendar is read only from the other kind of event.
 */
function markOf(event: AgendaEvent): string {
  if (isGoogleEvent(event)) return 'agenda-event google';
  return event.sharedCalendar ? 'agenda-event shared' : 'agenda-event';
}

function sourceOf(event: AgendaEvent): string {
  if (isGoogleEvent(event)) return `Google · ${event.calendarName}`;
  return event.sharedCalendar ? 'Velmora Sync' : 'На этом компьютере';
}
