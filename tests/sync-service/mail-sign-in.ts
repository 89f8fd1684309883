import { isRevision, isText, MalformedRequest, oneOf, Refusal, readForm } from '../stand-ins/forms.ts';
import type { Consents } from './browser-consent.ts';
import type { Call, Chapter } from './chapter.ts';
import { connectionOf, connectMailbox, knownConnection, mailConnections, mayReplace } from './connections.ts';
import { CLIENT_IDS, type MailSettings, verifyLogin } from './mail-settings.ts';
import { newToken, perUser, type User } from './users.ts';

type Provider = keyof typeof CLIENT_IDS;
type Attempt = {
  provider: Provider;
  email: string;
  mailbox: 'personal' | 'work';
  expiresAt: number;
  status: 'pending' | 'ready' | 'failed';
  error?: string;
};

const ATTEMPT_MS = 10 * 60 * 1000;
const WORK_TENANT = '4f1f3c9a-2b7d-4c58-8f0e-7f3f6a1c2d90';
const PATH = '/v1/mail-connections';
const ATTEMPT = `${PATH}/attempts/{attemptId}`;

/** The mailboxes that are being connected in the browser. */
const mailAttempts = perUser(() => new Map<string, Attempt>());

type Dependencies = { now: () => number; origin: string; consents: Consents; settings: MailSettings };

export function mailSignInChapter({ now, origin, consents, settings }: Dependencies): Chapter {
  function begin(provider: Provider) {
    return ({ user, body }: Call) => {
      const form = readForm(
        body,
        {},
        { email: isText, mailbox: oneOf('personal', 'work'), connectionId: isText, methodEpoch: isRevision },
      );
      const { mailbox = 'personal' } = form;
      if (form.mailbox && provider !== 'outlook')
        throw new MalformedRequest('only Outlook has work mailboxes');
      if (mailbox === 'work' && !settings.outlookWorkEnabled) throw new MalformedRequest('no work mailboxes');
      if (!settings.providers.includes(provider)) throw new Refusal(404, 'mail_provider_unknown');
      if (settings.enrollmentPaused) throw new Refusal(409, 'mail_enrollment_paused');
      const previous = form.connectionId && knownConnection(user, form.connectionId, form.methodEpoch);
      const email = (previous ? previous.email : form.email) || anyMailbox(user, provider);
      const id = newToken();
      const attempt: Attempt = { provider, email, mailbox, expiresAt: now() + ATTEMPT_MS, status: 'pending' };
      mailAttempts(user).set(id, attempt);
      const page = provider === 'outlook' && mailbox === 'work' ? 'outlook-work' : provider;
      const authorizeUrl = consents.ask(
        page,
        (agrees) => {
          Object.assign(
            attempt,
            agrees ? { status: 'ready' } : { status: 'failed', error: 'mail_authorization_cancelled' },
          );
        },
        `${origin}${PATH}/${provider}/callback`,
      );
      return { attemptId: id, expiresAt: attempt.expiresAt, authorizeUrl };
    };
  }

  /** Returns the mailbox to which the browser is signed in, if the client named none. */
  const anyMailbox = (user: User, provider: Provider) =>
    [...settings.mailboxes.values(), ...mailConnections(user).values()].find(
      (mailbox) => mailbox.provider === provider,
    )?.email ?? `somebody@${provider}.example`;

  function attemptOf(user: User, id = ''): Attempt {
    const attempt = mailAttempts(user).get(id);
    if (!attempt || attempt.expiresAt <= now()) throw new Refusal(410, 'mail_attempt_expired');
    return attempt;
  }
  function readyAttempt({ user, params, body }: Call, providers: readonly Provider[]): Attempt {
    readForm(body, {});
    const attempt = attemptOf(user, params.attemptId);
    if (!providers.includes(attempt.provider)) throw new MalformedRequest('another provider does this');
    if (attempt.status !== 'ready') throw new MalformedRequest('the person has not agreed yet');
    return attempt;
  }
  const outlookOf = ({ provider, mailbox }: Attempt) =>
    provider === 'outlook' ? { mailbox, ...(mailbox === 'work' && { tenantId: WORK_TENANT }) } : {};

  return {
    signedIn: {
      [`POST ${PATH}/outlook/start`]: begin('outlook'),
      [`POST ${PATH}/yandex/start`]: begin('yandex'),
      [`POST ${PATH}/gmail/start`]: begin('gmail'),

      [`GET ${ATTEMPT}`]({ user, params }) {
        const attempt = attemptOf(user, params.attemptId);
        const { status, error, email } = attempt;
        return status === 'ready' ? { status, email, ...outlookOf(attempt) } : { status, error };
      },

      async [`POST ${ATTEMPT}/verify`](call) {
        const { email } = readyAttempt(call, ['yandex']);
        const login = settings.mailboxes.get(email.toLowerCase());
        if (login) await verifyLogin(settings, login);
        return { verified: true };
      },

      [`POST ${ATTEMPT}/access-token`]: (call) =>
        settings.lendToken(readyAttempt(call, ['outlook', 'gmail']).email),

      [`POST ${ATTEMPT}/complete`](call) {
        const attempt = readyAttempt(call, ['outlook', 'yandex', 'gmail']);
        const { provider, email } = attempt;
        const { user, params } = call;
        const before = connectionOf(user, email);
        if (before && !mayReplace(before, provider)) throw new Refusal(409, 'mail_address_already_connected');
        const login = settings.mailboxes.get(email.toLowerCase());
        const mailbox = { provider, email, clientId: CLIENT_IDS[provider], ...outlookOf(attempt) };
        mailAttempts(user).delete(params.attemptId ?? '');
        return { connection: connectMailbox(user, mailbox, login) };
      },

      [`DELETE ${ATTEMPT}`]({ user, params }) {
        mailAttempts(user).delete(params.attemptId ?? '');
      },
    },
  };
}
