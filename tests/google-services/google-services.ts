import { asFetch } from '../stand-ins/as-fetch.ts';
import { createPlays, networkFailure } from '../stand-ins/plays.ts';
import { createEndpoints, type SeenRequest } from './endpoints.ts';
import { gmailChapter } from './gmail.ts';
import { createGmailMailbox, type GmailMailbox } from './gmail-mailbox.ts';
import type { SentLetter } from './gmail-sending.ts';
import { createGrants } from './grants.ts';
import { createPages } from './pages.ts';
import { createQuota } from './quota.ts';

/*
 * Stands in for the interfaces of Google, as strict as they are, in memory:
 *
 *   const google = createGoogleServices();
 *   const mailbox = google.addMailbox('anna@gmail.com');
 *   const { accessToken, expiresAt } = google.lendToken(mailbox.email);      as the sync service lends it
 *   createSomething({ fetchImpl: google.fetch, getAccessToken: async () => accessToken });
 *
 * A mailbox (`gmail-mailbox.ts`), which a test looks into and changes as the person's other devices do:
 *
 *   await fillWithSampleMail(mailbox, { messages: 20_000 });                 `gmail-sample-mail.ts`
 *   const label = mailbox.labels.add('Проекты/2026');
 *   mailbox.fill([{ source, receivedAt, labelIds: [label.id, 'UNREAD'] }]);  has been there for long
 *   const letter = mailbox.receive({ source: plainLetter({ subject }) });    arrives now
 *   mailbox.changeLabels(letter, ['STARRED'], ['UNREAD']);
 *   mailbox.messages.get(letter.id)?.labelIds;   mailbox.deleteForever(letter.id);   mailbox.deleteLabel(label.id);
 *   mailbox.history.expire();                    a start id leads nowhere any more
 *   google.expirePageTokens();                   neither does a page token
 *   google.sent                                  what left for others: sender, recipients, the letter
 *
 * What goes wrong (`stand-ins/plays.ts`), for the next request of a route or for all that follow; '*' is every route:
 *
 *   google.next('POST /messages/send', lost);                                done, reply lost
 *   google.next('GET /profile', altered({ emailAddress: 'other@gmail.com' }));
 *   google.next('GET /messages', refusedFor('accessNotConfigured'));         403, in Google's own form
 *   const restore = google.always('*', refusedFor('rateLimitExceeded', 429, { 'Retry-After': '600' }));
 *   google.always('GET /messages/{id}', onlyFor([letter.id, 'format=raw'], refused(500)));
 *   const late = google.hold('GET /history');  await late.done;  late.release();
 *
 * A person has 15,000 units of quota a minute, as `unitsPerMinute`; a large test sets it to Infinity.
 * Time: `google.advance(ms)`. Access taken back: `google.revokeTokens(email)`.
 * `google.requests` is all that was asked; `google.countRequests()` counts it by kind and begins anew.
 * `google.malformed` is what no correct client sends, so `expect(google.malformed).toEqual([])` is a good last line.
 */
type Options = {
  unitsPerMinute?: number;
  /** Is told of every letter that is sent, also to those who have no mailbox here. */
  onSent?: (letter: SentLetter) => void;
};

export function createGoogleServices({ unitsPerMinute = 15_000, onSent }: Options = {}) {
  let ahead = 0;
  const now = () => Date.now() + ahead;
  const mailboxes = new Map<string, GmailMailbox>();
  const sent: SentLetter[] = [];
  const grants = createGrants(now);
  const pages = createPages();
  const requests: SeenRequest[] = [];
  const malformed: string[] = [];

  const services = {
    addMailbox(email: string): GmailMailbox {
      const mailbox = createGmailMailbox(email, now);
      mailboxes.set(email, mailbox);
      return mailbox;
    },
    mailbox(email: string): GmailMailbox {
      const mailbox = mailboxes.get(email);
      if (!mailbox) throw new Error(`Gmail has no mailbox of ${email}`);
      return mailbox;
    },
  };

  function deliver(letter: SentLetter) {
    sent.push(letter);
    for (const recipient of letter.recipients) {
      if (recipient !== letter.from) mailboxes.get(recipient)?.receive({ source: letter.source });
    }
    onSent?.(letter);
  }

  const gmail = createEndpoints({
    chapter: gmailChapter,
    grants,
    quota: createQuota({ unitsPerMinute, now }),
    contextOf: ({ email }) => ({ mailbox: services.mailbox(email), pages, deliver }),
  });
  const { playOf, ...plays } = createPlays(new Set(gmail.routes));

  async function answer(request: Request): Promise<Response> {
    if (new URL(request.url).origin !== gmail.origin) throw networkFailure('ENOTFOUND');
    const seen = await gmail.see(request);
    requests.push(seen);
    return playOf(seen.route)(async () => {
      const onMalformed = (reason: string) => malformed.push(`${seen.route}: ${reason}`);
      const reply = await gmail.answer(request, seen, onMalformed);
      seen.status = reply.status;
      return reply;
    }, seen.path);
  }

  return {
    fetch: asFetch(answer),
    ...plays,
    ...services,
    lendToken: grants.lendToken,
    revokeTokens: grants.revokeTokens,
    expirePageTokens: pages.expirePageTokens,
    sent,
    requests,
    malformed,
    /** By route, and for letters also by format: `{ 'GET /history': 1, 'GET /messages/{id} raw': 7 }`. */
    countRequests(): Record<string, number> {
      const counts: Record<string, number> = {};
      for (const { route, path } of requests.splice(0)) {
        const kind = [route, ...(/[?&]format=(\w+)/.exec(path)?.slice(1) ?? [])].join(' ');
        counts[kind] = (counts[kind] ?? 0) + 1;
      }
      return counts;
    },
    advance(milliseconds: number) {
      ahead += milliseconds;
    },
  };
}
export type GoogleServices = ReturnType<typeof createGoogleServices>;
