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
 * Stands in for the sync service, as strict as it is, in memory:
 *
 *   const service = createSyncService();
 *   createSomething({ fetch: service.fetch, syncOrigin: service.origin });
 *
 * People: a client registers them, or `service.addUser({ email, credential })`. A session for a client that needs
 * one: `service.openSession(service.user(email))`. What is stored: `serverCopy(user)`, `workspaceDocument(user)`,
 * `keyState(user)` and so on, from the file of that chapter.
 *
 * Connected mailboxes: `service.mail` (`mail-settings.ts`) says what is offered and which mailboxes exist outside;
 * `connectMailbox(user, { provider, email }, login)` connects one, and the gateway then works on the real server of
 * `login`. `mailConnections(user)` holds them; `changeStatus(connection, 'reconnect_required')`.
 *
 * Google Calendar for all devices: `connectGoogleCalendar(user, google.calendars(email))`, with the stand-in of Google.
 *
 * What goes wrong (`stand-ins/plays.ts`), for the next request of a route or for all that follow:
 *
 *   service.next('PUT /v1/vault', lost);                         done, reply lost
 *   service.next('PUT /v1/workspace', refused(409));             not done
 *   service.next('GET /v1/vault', altered({ revision: -1 }));    done, another reply
 *   const late = service.hold('GET /v1/vault');  await late.done;  late.release();
 *   const restore = service.always('GET /v1/devices', refused(404));
 *
 * A person answers a page that the browser was opened with: `service.answerSignInPage(address)`, or `(address, false)`.
 * Time: `service.advance(ms)`, `service.endSessions(user)`, `service.resetData(user)`.
 * `service.requests` is all that the service was told; `service.malformed` what no correct client sends, so
 * `expect(service.malformed).toEqual([])` is a good last line of a test.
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
