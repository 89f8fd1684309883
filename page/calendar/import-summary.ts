/*
 * Turns the counts and flags of a calendar import into one line of text for the user.
 */
import type { CalendarImportResult } from '../../shared/calendar/calendar-event.ts';

/** Summarises an import in one line. */
export function formatCalendarImportSummary(result: CalendarImportResult): string {
  const { added, duplicates, skipped, series, limited } = result;
  const parts = [
    `Добавлено: ${added}`,
    duplicates !== 0 && `Уже в календаре: ${duplicates}`,
    skipped !== 0 && `Пропущено неподдерживаемых или отменённых событий: ${skipped}`,
    series && 'Период импорта повторов — ближайшие 180 дней и прошедшая неделя',
    limited && 'Достигнут лимит импорта или размера календаря',
  ];
  // Zero counts and unset flags leave falsy entries, which are dropped here. The added count is a
  // text even at 0, so the line is never empty.
  return parts.filter(Boolean).join(' · ');
}
