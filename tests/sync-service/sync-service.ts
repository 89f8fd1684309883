import { asFetch } from '../stand-ins/as-fetch.ts';
import { createPlays, networkFailure } from '../stand-ins/plays.ts';
import { announcementsChapter, type News } from './announcements.ts';
import { createConsents } from './browser-consent.ts';
import { contactImportChapter } from './contact-import.ts';
import { dataKeyChapter } from './data-key.ts';
import { createEndpoints, type SeenRequest } from './endpoints.ts';
import { googleCalendarChapter } from './google-calendar.ts';
import { mailConnectionsChapter } from './mail-connections.ts';
import { mailGatewayChapter } from './mail-gateway.ts';
import { mailMutationsChapter } from './mail-mutations.ts';
import { createMailReminders } from './mail-reminders.ts';
import { createMailRules } from './mail-rules.ts';
import { createMailSettings } from './mail-settings.ts';
import { mailSignInChapter } from './mail-sign-in.ts';
import { mailTranslationChapter } from './mail-translation.ts';
import { managedImapChapter } from './managed-imap.ts';
import { serverCopyChapter } from './server-copy.ts';
import { sharedCalendarChapter } from './shared-calendar.ts';
import { createSharedDrafts } from './shared-drafts.ts';
import { signInChapter } from './sign-in.ts';
import { createUsers } from './users.ts';
import { workspaceDocumentChapter } from './workspace-document.ts';

/*
 * Stands in for the sync service, in memory and as strict as it is:
 *
 *   const service = createSyncService();
 *   createSomething({ fetch: service.fetch, syncOrigin: service.origin });
 *
 * Users are registered by a client or with `service.addUser({ email, credential })`.
 * `service.openSession(service.user(email))` opens a session for a client that needs one. The stored data is in
 * `serverCopy(user)`, `workspaceDocument(user)`, `keyState(user)` and so on, each from the file of its chapter.
 *
 * Connected mailboxes: `service.mail` (`mail-settings.ts`) holds the offered features and the existing mailboxes.
 * `connectMailbox(user, { provider, email }, login)` connects one, and the gateway then uses the real server of
 * `login`. `mailConnections(user)` lists them, and `changeStatus(connection, 'reconnect_required')` changes one.
 *
 * Google Calendar for all devices: `connectGoogleCalendar(user, google.calendars(email))`, with the stand-in for Google.
 *
 * Failures (`stand-ins/plays.ts`) for the next request to a route or for all later ones:
 *
 *   service.next('PUT /v1/vault', lost);                         carried out, but the reply is lost
 *   service.next('PUT /v1/workspace', refused(409));             not carried out
 *   service.next('GET /v1/vault', altered({ revision: -1 }));    carried out, with a changed reply
 *   const late = service.hold('GET /v1/vault');  await late.done;  late.release();
 *   const restore = service.always('GET /v1/devices', refused(404));
 *
 * `service.answerSignInPage(address)` agrees on a page that was opened in the browser; `(address, false)` refuses.
 * `service.advance(ms)` lets time pass; see also `service.endSessions(user)` and `service.resetData(user)`.
 * `service.requests` holds all requests, and `service.malformed` those that no correct client sends, so tests should
 * end with `expect(service.malformed).toEqual([])`.
 */
type Options = {
  origin?: string;
  /** Older services don't keep data keys, or don't report that data was reset. */
  managedDataKeys?: boolean;
  dataGenerations?: boolean;
  webOrigin?: string;
};

export function createSyncService({
  origin = 'https://sync.test',
  managedDataKeys = true,
  dataGenerations = true,
  webOrigin = 'https://web.sync.test',
}: Options = {}) {
  let ahead = 0;
  const now = () => Date.now() + ahead;
  const users = createUsers(now);
  const consents = createConsents();
  const news: News = { announcements: [], release: {} };
  const features = { managedDataKeys, dataGenerations, webOrigin };
  const mail = createMailSettings(now);
  const { chapter: sharedDraftsChapter, ...drafts } = createSharedDrafts(now, mail);
  const { chapter: rulesChapter, applyRules } = createMailRules(now, mail);
  const { chapter: remindersChapter, ...reminders } = createMailReminders(now, mail);
  const chapters = [
    signInChapter({ users, features }),
    dataKeyChapter(features),
    serverCopyChapter,
    workspaceDocumentChapter,
    contactImportChapter({ now, consents }),
    sharedDraftsChapter,
    sharedCalendarChapter,
    googleCalendarChapter({ now, features }),
    mailConnectionsChapter(now, mail),
    mailSignInChapter({ now, origin, consents, settings: mail }),
    managedImapChapter(mail),
    mailGatewayChapter(mail),
    mailMutationsChapter(mail),
    rulesChapter,
    remindersChapter,
    mailTranslationChapter(mail),
    announcementsChapter(news),
  ];
  const endpoints = createEndpoints(chapters, users);
  const { playOf, ...plays } = createPlays(endpoints.routes);
  const requests: SeenRequest[] = [];

  async function answer(request: Request): Promise<Response> {
    if (new URL(request.url).origin !== origin) throw networkFailure('ENOTFOUND');
    const seen = await endpoints.see(request);
    requests.push(seen);
    const play = playOf(seen.route);
    return play(async () => {
      const reply = await endpoints.answer(request, seen);
      seen.status = reply.status;
      return reply;
    }, seen.path);
  }

  return {
    origin,
    fetch: asFetch(answer, now),
    ...plays,
    ...users,
    ...drafts,
    ...reminders,
    applyRules,
    mail,
    ...news,
    requests,
    malformed: endpoints.malformed,
    answerSignInPage: consents.answerSignInPage,
    advance(milliseconds: number) {
      ahead += milliseconds;
    },
  };
}
export type SyncService = ReturnType<typeof createSyncService>;
