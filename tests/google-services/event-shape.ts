/*
 * Names the members of an event that `fields` may select; `attendees` takes the shape of a single
 * person, because a selection is applied to each entry of a list.
 */
import type { Shape } from './field-mask.ts';

const time: Shape = { date: true, dateTime: true, timeZone: true };
const person: Shape = { email: true, self: true, organizer: true, resource: true, responseStatus: true };
/** All members of an event that Google can return. */
export const eventShape: Shape = {
  id: true,
  etag: true,
  status: true,
  htmlLink: true,
  summary: true,
  location: true,
  description: true,
  start: time,
  end: time,
  organizer: person,
  attendees: person,
  locked: true,
  eventType: true,
  recurrence: true,
  recurringEventId: true,
  extendedProperties: { private: true },
};
