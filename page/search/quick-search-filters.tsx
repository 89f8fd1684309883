import { CalendarDays, Paperclip } from 'lucide-react';
import type { ReactNode } from 'react';

export type QuickSearchFiltersProps = {
  unreadOnly: boolean;
  attachmentsOnly: boolean;
  recent: boolean;
  advanced?: boolean;
  unreadCount?: number;
  onToggle: (kind: 'unread' | 'attachments' | 'recent') => void;
  onReset: () => void;
  /** A further control after the buttons. */
  actions?: ReactNode;
};

const formatCount = new Intl.NumberFormat('ru');

export function QuickSearchFilters(props: QuickSearchFiltersProps) {
  const { unreadOnly, attachmentsOnly, recent, advanced = false, unreadCount = 0, onToggle, onReset } = props;
  const none = !unreadOnly && !attachmentsOnly && !recent && !advanced;
  return (
    <div className="quick-filters" role="group" aria-label="Быстрые фильтры">
      <button type="button" className="filter" aria-pressed={none} onClick={onReset}>
        Все письма
      </button>
      <button
        type="button"
        className="filter"
        aria-pressed={unreadOnly}
        aria-description={unreadCount > 0 ? `${formatCount.format(unreadCount)} в папке` : undefined}
        onClick={() => onToggle('unread')}
      >
        Непрочитанные{' '}
        {unreadCount > 0 && <span className="count">{unreadCount > 99 ? '99+' : unreadCount}</span>}
      </button>
      <button
        type="button"
        className="filter"
        title="С вложениями"
        aria-pressed={attachmentsOnly}
        onClick={() => onToggle('attachments')}
      >
        <Paperclip />
        <span>С вложениями</span>
      </button>
      <button
        type="button"
        className="filter"
        title="За 7 дней"
        aria-pressed={recent}
        onClick={() => onToggle('recent')}
      >
        <CalendarDays />
        <span>За 7 дней</span>
      </button>
      {props.actions}
    </div>
  );
}
