import { isSealedText } from '../stand-ins/forms.ts';
import type { Chapter } from './chapter.ts';
import { emptyRecord, storeRevision } from './revisioned-record.ts';
import { perUser } from './users.ts';

const MAX_CALENDAR_BYTES = 4_194_304;

/** The person's encrypted events as stored. */
const sharedCalendar = perUser(() => emptyRecord<string>());

export const sharedCalendarChapter: Chapter = {
  signedIn: {
    'GET /v1/calendar': ({ user }) => ({ sharedCalendar: true, ...sharedCalendar(user) }),
    'PUT /v1/calendar': ({ user, body }) =>
      storeRevision(sharedCalendar(user), body, isSealedText(MAX_CALENDAR_BYTES)),
  },
};
