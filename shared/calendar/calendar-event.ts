/** One event of any calendar. Days are "YYYY-MM-DD" with an exclusive end; times are instants in UTC. */
export type CalendarEvent = {
  title: string;
  start: string;
  end: string;
  allDay: boolean;
  location: string;
  description: string;
};

export type SavedCalendarEvent = CalendarEvent & { id: string };
/** An event of the requested month. */
export type ListedCalendarEvent = SavedCalendarEvent & { sharedCalendar?: true };

export type CalendarImportResult = {
  added: number;
  duplicates: number;
  skipped: number;
  /** The number of recurring series that were written out as single events. */
  series: number;
  limited: boolean;
  /** The date at which the calendar opens after the import. */
  firstStart?: string;
};

/** The events of this computer that would be copied into the sync user's shared calendar. */
export type CalendarCopyPreview = { userId: string; email: string; eventCount: number };
