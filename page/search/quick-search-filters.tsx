/*
 * Draws the row of quick filter buttons above a list of letters. It keeps no state: the parent
 * passes in which filters are on and gets back the kind that was clicked, or a request to reset
 * them.
 */
import { CalendarDays, Paperclip } from 'lucide-react';
import type { ReactNode } from 'react';
import { formatCount } from '../kit/format.ts';

/**
 * The kinds reported to `onToggle`; resetting has its own callback, because it isn't a filter.
 */
export type QuickFilter = 'unread' | 'attachments' | 'recent';

/**
 * The three filter flags are independent, so several buttons can be pressed at once.
 */
type Props = {
  unreadOnly: boolean;
  attachmentsOnly: boolean;
  recent: boolean;
  /** Set when the options dialog restricts the list, so that "all letters" isn't active. */
  advanced: boolean;
  unreadCount: number;
  onToggle: (kind: QuickFilter) => void;
  onReset: () => void;
  /** Controls to show after the buttons. */
  actions: ReactNode;
};

export function QuickSearchFilters(props: Props) {
  const { unreadOnly, attachmentsOnly, recent, advanced, unreadCount, onToggle, onReset, actions } = props;
  // The button for all letters is pressed only when nothing narrows the list, including the
  // options dialog.
  const none = !unreadOnly && !attachmentsOnly && !recent && !advanced;
  // The badge stops at 99 to stay narrow, while the description for screen readers gives the full
  // number: with 120 unread letters the badge shows `99+` and the description says 120. With none,
  // both are left out.
  return (
    <div className="quick-filters" role="group" aria-label="Быстрые фильтры">
      <FilterButton pressed={none} onClick={onReset}>
        Все письма
      </FilterButton>
      <FilterButton
        pressed={unreadOnly}
        description={unreadCount > 0 ? `${formatCount(unreadCount)} в папке` : undefined}
        onClick={() => onToggle('unread')}
      >
        Непрочитанные{' '}
        {unreadCount > 0 && <span className="count">{unreadCount > 99 ? '99+' : unreadCount}</span>}
      </FilterButton>
      <FilterButton title="С вложениями" pressed={attachmentsOnly} onClick={() => onToggle('attachments')}>
        <Paperclip />
        <span>С вложениями</span>
      </FilterButton>
      <FilterButton title="За 7 дней" pressed={recent} onClick={() => onToggle('recent')}>
        <CalendarDays />
        <span>За 7 дней</span>
      </FilterButton>
      {actions}
    </div>
  );
}

/**
 * `description` allows an explicit `undefined`, so that a caller can pass the result of a
 * condition.
 */
type ButtonProps = {
  pressed: boolean;
  title?: string;
  description?: string | undefined;
  onClick: () => void;
  children: ReactNode;
};

/**
 * A toggle whose state is exposed through `aria-pressed`. The explicit button type keeps a click
 * from submitting a form that the button may stand in.
 */
export function FilterButton({ pressed, title, description, onClick, children }: ButtonProps) {
  return (
    <button
      type="button"
      className="filter"
      title={title}
      aria-pressed={pressed}
      aria-description={description}
      onClick={onClick}
    >
      {children}
    </button>
  );
}
