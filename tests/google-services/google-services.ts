import { asFetch } from '../stand-ins/as-fetch.ts';
import { calendarChapter } from './calendar.ts';
import { createCalendars, type GoogleCalendars } from './calendar-store.ts';
import { createEndpoints } from './endpoints.ts';
import { gmailChapter } from './gmail.ts';
import { createGmailMailbox, type GmailMailbox } from './gmail-mailbox.ts';
import { type SentLetter, send, uploadChapter } from './gmail-sending.ts';
import { createGrants } from './grants.ts';
import { identityChapters } from './identity.ts';
import { createPages } from './pages.ts';
import { createQuota } from './quota.ts';
import { GoogleRefusal } from './refusals.ts';
import { createRequests } from './requests.ts';
import { createSignIn, type Person } from './sign-in.ts';

/*
 * Stands in for Google's APIs, in memory and as strict as they are:
 *
 *   const google = createGoogleServices();
 *   const mailbox = google.addMailbox('anna@gmail.com');
 *   const { accessToken, expiresAt } = google.lendToken(mailbox.email);      as the sync service hands it out
 *   createSomething({ fetchImpl: google.fetch, getAccessToken: async () => accessToken });
 *
 * A mailbox (`gmail-mailbox.ts`), which tests read, and change as the person's other devices do:
 *
 *   await fillWithSampleMail(mailbox, { messages: 20_000 });                 `gmail-sample-mail.ts`
 *   const label = mailbox.labels.add('Проекты/2026');
 *   mailbox.fill([{ source, receivedAt, labelIds: [label.id, 'UNREAD'] }]);  old letters
 *   const letter = mailbox.receive({ source: plainLetter({ subject }) });    a new letter
 *   mailbox.changeLabels(letter, ['STARRED'], ['UNREAD']);
 *   mailbox.messages.get(letter.id)?.labelIds;   mailbox.deleteForever(letter.id);   mailbox.deleteLabel(label.id);
 *   mailbox.history.expire();                    makes all start ids invalid
 *   google.expirePageTokens();                   makes all page tokens invalid
 *   google.sent                                  all sent letters with sender and recipients
 *   carryOutChange(mailbox, 'gmailModify', { ids, addLabelIds });            carries out a queued change as the sync service does
 *
 * Google Calendar and the sign-in on this computer:
 *
 *   const { clientId, clientSecret } = google.addClient(7001);               a client in a project of its own
 *   createGoogleCalendarOAuth({ fetchImpl: google.fetch, openExternal: google.openBrowser, ... });
 *   google.person                                the person at the browser and their answer on Google's page
 *   const calendars = google.calendars('anna@gmail.com');                    `calendar-store.ts`
 *   const event = calendars.addEvent(calendars.primary, { summary, start: { dateTime }, end: { dateTime } });
 *   const work = calendars.addCalendar({ summary: 'Работа', accessRole: 'reader' });
 *   calendars.changeEvent(calendars.primary, event.id, { summary });   calendars.removeCalendar(work.id);
 *   calendars.notified                           the notified guests
 *
 * Failures (`stand-ins/plays.ts`) for the next request to a route or for all later ones; '*' stands for every route:
 *
 *   google.next('POST /messages/send', lost);                                carried out, but the reply is lost
 *   google.next('GET /profile', altered({ emailAddress: 'other@gmail.com' }));
 *   google.next('GET /messages', refusedFor('accessNotConfigured'));         403 in Google's format
 *   const restore = google.always('*', refusedFor('rateLimitExceeded', 429, { 'Retry-After': '600' }));
 *   google.always('GET /messages/{id}', onlyFor([letter.id, 'format=raw'], refused(500)));
 *   const late = google.hold('GET /history');  await late.done;  late.release();
 *
 * Each person has a quota of 15,000 units a minute (`unitsPerMinute`); large tests set it to Infinity.
 * `google.advance(ms)` lets time pass. `google.revokeTokens(email)` makes access tokens invalid;
 * `google.revokeAccess(email)` revokes all access, so that a new sign-in is needed.
 * `google.requests` holds all requests; `google.countRequests()` counts them by kind since its last call.
 * `google.malformed` holds requests that no correct client sends, so tests should end with
 * `expect(google.malformed).toEqual([])`.
 */
type Options = {
  unitsPerMinute?: number;
  /** Called with every sent letter, also for recipients without a mailbox here. */
  onSent?: (letter: SentLetter) => void;
};

export function createGoogleServices({ unitsPerMinute = 15_000, onSent }: Options = {}) {
  let ahead = 0;
  const now = () => Date.now() + ahead;
  const mailboxes = new Map<string, GmailMailbox>();
  const sent: SentLetter[] = [];
  const grants = createGrants(now);
  const pages = createPages();
  const malformed: string[] = [];
  const calendars = new Map<string, GoogleCalendars>();
  const person: Person = { email: 'anna@gmail.com', answer: 'agrees', withheld: [] };

  const services = {
    addMailbox(email: string): GmailMailbox {
      const mailbox = createGmailMailbox(email, now);
      mailboxes.set(email, mailbox);
      return mailbox;
    },
    hasMailbox: (email: string) => mailboxes.has(email),
    mailbox(email: string): GmailMailbox {
      const mailbox = mailboxes.get(email);
      if (!mailbox) throw new Error(`Gmail has no mailbox of ${email}`);
      return mailbox;
    },
    calendars(email: string): GoogleCalendars {
      const own = calendars.get(email) ?? createCalendars(email);
      calendars.set(email, own);
      return own;
    },
  };

  /** Delivers a letter to those recipients who have a mailbox here. */
  function arrive({ from, recipients, source }: SentLetter) {
    for (const recipient of recipients) {
      if (recipient !== from) mailboxes.get(recipient)?.receive({ source });
    }
  }
  function deliver(letter: SentLetter) {
    sent.push(letter);
    arrive(letter);
    onSent?.(letter);
  }

  const signIn = createSignIn({ now, grants, person, malformed });
  const quota = createQuota({ unitsPerMinute, now });
  const endpoints = [
    ...[gmailChapter, uploadChapter].map((chapter) =>
      createEndpoints({
        chapter,
        grants,
        quota,
        contextOf({ email, clientId }) {
          // A token from this computer's own sign-in works only for IMAP and SMTP.
          if (clientId !== undefined) throw new GoogleRefusal(403, 'SERVICE_DISABLED');
          return { mailbox: services.mailbox(email), pages, deliver };
        },
      }),
    ),
    createEndpoints({
      chapter: calendarChapter,
      grants,
      contextOf: (grant) => ({ calendars: services.calendars(grant.email), pages, grant }),
    }),
    ...identityChapters.map((chapter) =>
      createEndpoints({ chapter, grants, contextOf: (grant) => ({ grant }) }),
    ),
    signIn.tokenEndpoint,
  ];
  const { answer, plays, ...requests } = createRequests(endpoints, malformed);

  return {
    fetch: asFetch(answer, now),
    ...plays,
    ...services,
    ...requests,
    ...signIn,
    arrive,
    /** Sends a letter from this mailbox on behalf of another party, such as the sync service. */
    sendFrom: (email: string, source: Buffer) => send({ mailbox: services.mailbox(email), deliver }, source),
    person,
    malformed,
    lendToken: grants.lendToken,
    revokeTokens: grants.revokeTokens,
    expirePageTokens: pages.expirePageTokens,
    sent,
    advance(milliseconds: number) {
      ahead += milliseconds;
    },
  };
}
export type GoogleServices = ReturnType<typeof createGoogleServices>;
