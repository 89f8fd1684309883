import { memo, type RefObject, useLayoutEffect, useMemo, useRef } from 'react';
import { handleRowKeys, LongListBlocks } from '../kit/long-list.tsx';
import { type AgendaDay, type AgendaEvent, agendaDays, isGoogleEvent } from './agenda-days.ts';
import type { AgendaGoal } from './calendar-screen.ts';
import { formatAgendaDay, formatEventTimeRange, isOver } from './event-time.ts';
import { localDay } from './months.ts';

/** A month may bring 20,000 events. */
const BLOCK_SIZE = 60;

type Props = {
  month: string;
  events: readonly AgendaEvent[];
  /** No calendar is still to answer. */
  isComplete: boolean;
  disabled: boolean;
  onOpen: (event: AgendaEvent) => void;
  /** The colour of a calendar of Google. */
  colorOf: (calendarId: string) => string;
  goal: AgendaGoal | undefined;
  onGoalReached: () => void;
};

/** The events of a month, day by day. There may be thousands: only those near the visible part have their rows. */
export const Agenda = memo(function Agenda(props: Props) {
  const { month, events, disabled, onOpen, colorOf } = props;
  const place = useRef<HTMLElement>(null);
  const days = useMemo(() => agendaDays(events, month), [events, month]);
  useGoal(place, days, props);
  const now = new Date();
  return (
    <section ref={place} className="agenda" aria-label="События месяца" onKeyDown={handleRowKeys}>
      {days.map((day) => (
        <Day key={day.day} {...{ day, now, disabled, onOpen, colorOf }} />
      ))}
    </section>
  );
});

function useGoal(
  place: RefObject<HTMLElement | null>,
  days: readonly AgendaDay[],
  { events, isComplete, goal, onGoalReached }: Props,
): void {
  const shown = useRef<{ goal: AgendaGoal; scrolledTo: number }>(undefined);
  useLayoutEffect(() => {
    const { day, id } = goal ?? {};
    const body = place.current?.closest('.modal-body');
    if (!goal || !day || !body || (id !== undefined && !events.some((event) => event.id === id))) return;
    const isShown = shown.current?.goal === goal;
    // Events that come later push the day away. Whoever has scrolled since stays where they are.
    if (isShown && body.scrollTop !== shown.current?.scrolledTo) return onGoalReached();
    const index = days.findIndex((known) => known.day >= day);
    const target = [...(place.current?.children ?? [])].at(index);
    target?.scrollIntoView({ block: 'center' });
    if (id !== undefined && !isShown && target instanceof HTMLElement) {
      // In a day of hundreds its row may not be drawn yet.
      const row = target.querySelector<HTMLElement>(`[data-event="${CSS.escape(id)}"]`);
      (row ?? target).focus();
    }
    shown.current = { goal, scrolledTo: body.scrollTop };
    if (isComplete) onGoalReached();
  }, [place, days, events, isComplete, goal, onGoalReached]);
}

type DayProps = Pick<Props, 'disabled' | 'onOpen' | 'colorOf'> & { day: AgendaDay; now: Date };

function Day({ day: { day, goesOn, events, isFirst }, now, disabled, onOpen, colorOf }: DayProps) {
  const label = goesOn ? 'Продолжается' : formatAgendaDay(day);
  const isPast = events.every((event) => isOver(event, now));
  const name = !goesOn && day === localDay(now) ? 'agenda-day today' : 'agenda-day';
  return (
    <div className={isPast ? `${name} over` : name} tabIndex={-1}>
      <p className="agenda-date" aria-hidden="true">
        <b>{label}</b>
      </p>
      <div role="list" className="agenda-events">
        <LongListBlocks items={events} drawFirst={isFirst} blockSize={BLOCK_SIZE}>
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

function markOf(event: AgendaEvent): string {
  if (isGoogleEvent(event)) return 'agenda-event google';
  return event.sharedCalendar ? 'agenda-event shared' : 'agenda-event';
}

function sourceOf(event: AgendaEvent): string {
  if (isGoogleEvent(event)) return `Google · ${event.calendarName}`;
  return event.sharedCalendar ? 'Velmora Sync' : 'На этом компьютере';
}
