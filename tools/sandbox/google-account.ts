import { fillWithHomeMail } from '../../tests/google-services/gmail-sample-mail.ts';
import type { GoogleServices } from '../../tests/google-services/google-services.ts';
import { fillWithSampleEvents } from '../../tests/google-services/sample-calendar.ts';
import { annaAtHome } from '../../tests/sample-mail/people.ts';

const CALENDAR_PROJECT = 7001;

/** The Google account of the person whose computers the sandbox shows: a mailbox and calendars, with sample content. */
export async function addGoogleAccount(google: GoogleServices): Promise<void> {
  google.person.email = annaAtHome.address;
  await fillWithHomeMail(google.addMailbox(annaAtHome.address));
  fillWithSampleEvents(google.calendars(annaAtHome.address));
}

/** With this the program can connect Google Calendar on this computer. */
export function calendarClient(google: GoogleServices): NodeJS.ProcessEnv {
  const { clientId, clientSecret } = google.addClient(CALENDAR_PROJECT);
  return {
    VELMORA_GOOGLE_CALENDAR_CLIENT_ID: clientId,
    VELMORA_GOOGLE_CALENDAR_CLIENT_SECRET: clientSecret,
  };
}
