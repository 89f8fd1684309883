import { fillWithHomeMail } from '../../tests/google-services/gmail-sample-mail.ts';
import type { GoogleServices } from '../../tests/google-services/google-services.ts';
import { carryOutChange } from '../../tests/google-services/queued-changes.ts';
import { refusedFor } from '../../tests/google-services/refusals.ts';
import { fillWithSampleEvents } from '../../tests/google-services/sample-calendar.ts';
import { annaAtHome } from '../../tests/sample-mail/people.ts';
import { nowAndThen, refused } from '../../tests/stand-ins/plays.ts';
import { connectMailbox } from '../../tests/sync-service/connections.ts';
import { connectGoogleCalendar } from '../../tests/sync-service/google-calendar.ts';
import { CLIENT_IDS } from '../../tests/sync-service/mail-settings.ts';
import type { SyncService } from '../../tests/sync-service/sync-service.ts';
import type { User } from '../../tests/sync-service/users.ts';

const CALENDAR_PROJECT = 7001;
/** Gmail often answers like this, and users should not notice. */
const PASSING_TROUBLES = [refused(503), refusedFor('rateLimitExceeded', 429, { 'Retry-After': '1' })];
const GMAIL_READS = ['GET /messages', 'GET /messages/{id}', 'GET /labels', 'GET /history'];

/** Adds the Google account of the sandbox's user: a mailbox and calendars with sample content. */
export async function addGoogleAccount(google: GoogleServices): Promise<void> {
  google.person.email = annaAtHome.address;
  await fillWithHomeMail(google.addMailbox(annaAtHome.address));
  for (const route of GMAIL_READS) google.always(route, nowAndThen(11, PASSING_TROUBLES));
  fillWithSampleEvents(google.calendars(annaAtHome.address));
}

/** Gives the sync service access to the user's mailbox and calendars, and connects both. */
export function connectGoogle(google: GoogleServices, { mail }: SyncService, user: User): void {
  const lendOther = mail.lendToken;
  mail.lendToken = (email) => (google.hasMailbox(email) ? google.lendToken(email) : lendOther(email));
  mail.sendFromGmail = google.sendFrom;
  mail.changeGmail = (email, ...change) => carryOutChange(google.mailbox(email), ...change);
  connectMailbox(user, { provider: 'gmail', email: annaAtHome.address, clientId: CLIENT_IDS.gmail });
  connectGoogleCalendar(user, google.calendars(annaAtHome.address));
}

/** Returns the settings with which the program can connect Google Calendar on this computer. */
export function calendarClient(google: GoogleServices): NodeJS.ProcessEnv {
  const { clientId, clientSecret } = google.addClient(CALENDAR_PROJECT);
  return {
    VELMORA_GOOGLE_CALENDAR_CLIENT_ID: clientId,
    VELMORA_GOOGLE_CALENDAR_CLIENT_SECRET: clientSecret,
  };
}
