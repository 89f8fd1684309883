/*
 * Signs the user in to Google Calendar through the browser and renews the access later.
 * `authorize` gets a code from the browser, exchanges it for tokens and then asks Google whose
 * account it is; `refresh` uses the same token request with the saved refresh token. Both use the
 * current client, which is the one of the build or else the one chosen by the user. One sign-in
 * can run at a time, and `cancel` aborts it through the shared `pending` controller.
 */
import { isRecord } from '../../../shared/records.ts';
import { matches } from '../../../shared/text.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { type BrowserCodeSettings, browserCode } from '../../accounts/sign-in/browser-code.ts';
import {
  googleDesktopCredentials,
  type OAuthClient,
  sameGoogleOAuthProject,
} from '../../accounts/sign-in/google-client.ts';
import type { MailOAuthEnvironment } from '../../accounts/sign-in/sign-in-environment.ts';
import {
  type OAuthGrant,
  postForm,
  readGrant,
  readResponse,
  TOKEN_REQUEST_TIMEOUT_MS,
} from '../../accounts/sign-in/token-endpoint.ts';
import { tokenValue } from '../../accounts/sign-in-servers.ts';

const LIST_SCOPE = 'https://www.googleapis.com/auth/calendar.calendarlist.readonly';
const EVENTS_SCOPE = 'https://www.googleapis.com/auth/calendar.events.readonly';
const TOKEN_URL = 'https://oauth2.googleapis.com/token';
const PROFILE_URL = 'https://openidconnect.googleapis.com/v1/userinfo';
const LONGEST_TOKEN_LIFE_S = 86_400;
/**
 * Offline access makes Google issue a refresh token, and the forced consent makes it do so again
 * at a repeated sign-in. Without that token `requestGrant` rejects the sign-in.
 */
const SETTINGS: BrowserCodeSettings = {
  name: 'Google',
  authorizeUrl: 'https://accounts.google.com/o/oauth2/v2/auth',
  port: 0,
  path: '/',
  authorizeParams: { access_type: 'offline', prompt: 'consent select_account' },
};

const signInAgain = () =>
  new UserError('Войдите в Google Календарь повторно.', { code: 'GOOGLE_CALENDAR_SIGNIN_REQUIRED' });
const setupRequired = () =>
  new UserError('Вход недоступен. Настройте отдельный OAuth-клиент Google Календаря.', {
    code: 'GOOGLE_CALENDAR_SETUP_REQUIRED',
  });
const cancelled = () =>
  new UserError('Вход в Google Календарь отменён.', { code: 'GOOGLE_CALENDAR_CANCELLED' });

/** `canEdit` tells whether the user may change events, if that was requested. */
type CalendarGrant = OAuthGrant & { canEdit?: boolean };
type GoogleCalendarSignIn = { sub: string; email: string; clientId: string } & CalendarGrant;

type Dependencies = {
  openExternal: (address: string) => Promise<void>;
  fetchImpl: typeof fetch;
  env: MailOAuthEnvironment;
  /** Clients for signing in to mailboxes. The calendar must use another Google project. */
  gmailClientIds?: readonly (string | undefined)[];
  timeoutMs?: number;
};

export function createGoogleCalendarOAuth(dependencies: Dependencies) {
  const { openExternal, fetchImpl, env, timeoutMs = 180_000 } = dependencies;
  // Must be set before `managed`, because `ownClient` reads it during that call.
  const gmailIds = [env.VELMORA_GMAIL_CLIENT_ID?.trim(), ...(dependencies.gmailClientIds ?? [])];
  const managed = ownClient({
    clientId: env.VELMORA_GOOGLE_CALENDAR_CLIENT_ID?.trim(),
    clientSecret: env.VELMORA_GOOGLE_CALENDAR_CLIENT_SECRET?.trim(),
  });
  let local: OAuthClient | undefined;
  let pending: AbortController | undefined;
  // The client of the build takes precedence, even if the user has chosen one.
  const client = () => managed ?? local;

  // Undefined for invalid credentials and also for a client from the same Google project as a
  // mailbox client. `savedIds` adds ids that are known only at the time of the call.
  function ownClient(source: unknown, savedIds: readonly string[] = []): OAuthClient | undefined {
    const found = googleDesktopCredentials(source);
    const isShared = [...gmailIds, ...savedIds].some((id) => sameGoogleOAuthProject(id, found?.clientId));
    return isShared ? undefined : found;
  }

  async function ask(request: (signal: AbortSignal) => Promise<Response>, signal: AbortSignal | undefined) {
    const deadline = AbortSignal.timeout(TOKEN_REQUEST_TIMEOUT_MS);
    try {
      // The deadline also covers reading the answer, not just the wait for its headers.
      const response = await request(signal ? AbortSignal.any([signal, deadline]) : deadline);
      return { ok: response.ok, status: response.status, reply: await readResponse(response) };
    } catch (cause) {
      // An abort and a timeout both end up here. Only the caller's signal is examined, so a
      // timeout is reported as a missing answer and not as a cancellation.
      if (signal?.aborted) throw cancelled();
      throw new UserError('Google не ответил на запрос входа. Проверьте подключение и попробуйте снова.', {
        cause,
      });
    }
  }

  async function requestGrant(
    { clientId, clientSecret }: OAuthClient,
    fields: { grant_type: string; [name: string]: string },
    signal?: AbortSignal,
  ): Promise<OAuthGrant> {
    const isRefresh = fields.grant_type === 'refresh_token';
    const body = { client_id: clientId, client_secret: clientSecret, ...fields };
    const { ok, status, reply } = await ask((own) => postForm(fetchImpl, TOKEN_URL, body, own), signal);
    const { error, scope, expires_in: seconds } = isRecord(reply) ? reply : {};
    if (!ok) {
      const isEnded = ['invalid_grant', 'interaction_required', 'invalid_token'].includes(String(error));
      // The saved sign-in is given up only if Google says that the grant itself has ended. A
      // refresh that fails with status 503, for example, ends in the general error below, and the
      // user can try again.
      if (isRefresh && (status === 400 || status === 401) && isEnded) throw signInAgain();
      if (error === 'invalid_client' || error === 'unauthorized_client') throw setupRequired();
      throw new UserError('Google отклонил запрос доступа к календарям. Повторите попытку.');
    }
    const scopes = typeof scope === 'string' ? scope.split(' ') : [];
    const mayRead = scopes.includes(LIST_SCOPE) && scopes.includes(EVENTS_SCOPE);
    // A refresh may leave out the scope, which means that it is unchanged. If the scope is given,
    // both rights must be in it; at sign-in it must be given, because the user can untick single
    // rights.
    if (!mayRead && (!isRefresh || scope !== undefined)) {
      if (isRefresh) throw signInAgain();
      throw new UserError('При входе в Google разрешите чтение списка календарей и их событий.');
    }
    const grant = readGrant(reply, LONGEST_TOKEN_LIFE_S);
    // The lifetime must be a whole number of at most one day: 3599 passes, while the string "3599"
    // and 86401 don't.
    const hasLife = Number.isInteger(seconds) && Number(seconds) <= LONGEST_TOKEN_LIFE_S;
    // A refresh usually brings no new refresh token, so its absence counts as an error only at
    // sign-in.
    if (!grant || !hasLife || (!isRefresh && !grant.refreshToken)) {
      throw new UserError('Google вернул неполные данные доступа к календарю. Повторите попытку.');
    }
    return grant;
  }

  async function signIn(used: OAuthClient, signal: AbortSignal): Promise<GoogleCalendarSignIn> {
    const { code, verifier, redirectUri } = await browserCode({
      settings: SETTINGS,
      config: used,
      openExternal,
      signal,
      timeoutMs,
      cancelled,
      scope: ['openid', 'email', LIST_SCOPE, EVENTS_SCOPE].join(' '),
      successMessage: 'Вернитесь в Velmora Mail, чтобы завершить подключение Google Календаря.',
    });
    const fields = {
      grant_type: 'authorization_code',
      code,
      code_verifier: verifier,
      redirect_uri: redirectUri,
    };
    const grant = await requestGrant(used, fields, signal);
    const headers = { Authorization: `Bearer ${grant.accessToken}`, 'Cache-Control': 'no-store' };
    const { ok, reply } = await ask(
      (own) => fetchImpl(PROFILE_URL, { headers, redirect: 'error', signal: own }),
      signal,
    );
    // Catches a cancellation that arrived just after the answer, so that no account is connected
    // then.
    signal.throwIfAborted();
    // A refused profile request becomes undefined and fails the check. The client's id is kept
    // because `refresh` accepts a sign-in only with the client that it was made with.
    return { ...verifiedProfile(ok ? reply : undefined), clientId: used.clientId, ...grant };
  }

  return {
    // A getter, because `takeLocalClient` can change the client later, while `managed` is fixed.
    get configured() {
      return client() !== undefined;
    },
    get clientId() {
      return client()?.clientId;
    },
    /** Set if the build has a client, so that the user needs none. */
    managed: managed !== undefined,
    validateLocalClient: ownClient,
    takeLocalClient(chosen: OAuthClient | undefined): void {
      // A sign-in that is already running continues with its former client, which `authorize` has
      // read at its start.
      local = chosen;
    },

    async authorize({ signal }: { signal?: AbortSignal } = {}): Promise<GoogleCalendarSignIn> {
      const used = client();
      if (!used) throw setupRequired();
      if (pending) {
        throw new UserError('Вход в Google Календарь уже открыт в браузере.', {
          code: 'GOOGLE_CALENDAR_AUTH_BUSY',
        });
      }
      const attempt = new AbortController();
      // Set before the first wait, so that two calls in quick succession can't both open the
      // browser.
      pending = attempt;
      const either = signal ? AbortSignal.any([attempt.signal, signal]) : attempt.signal;
      try {
        return await signIn(used, either);
      } catch (error) {
        // After an abort, whatever error it caused on the way is reported as a cancellation.
        throw either.aborted ? cancelled() : error;
      } finally {
        // Needed after a failure too, or every later sign-in would be refused as already open.
        pending = undefined;
      }
    },

    async refresh(
      { clientId, refreshToken }: { clientId: string; refreshToken?: string },
      signal?: AbortSignal,
    ): Promise<CalendarGrant> {
      if (signal?.aborted) throw cancelled();
      const used = client();
      // Google binds a refresh token to the client that received it, so after a change of client
      // the user has to sign in again.
      if (!used || used.clientId !== clientId || !tokenValue(refreshToken)) throw signInAgain();
      const fields = { grant_type: 'refresh_token', refresh_token: refreshToken };
      const grant = await requestGrant(used, fields, signal);
      if (signal?.aborted) throw cancelled();
      // May lack a refresh token, in which case the former one remains in use.
      return grant;
    },

    cancel(): boolean {
      // False if nothing is running or if the attempt was already cancelled. `pending` isn't
      // cleared here but when the attempt ends, so a new sign-in can be refused until then.
      const isRunning = pending !== undefined && !pending.signal.aborted;
      pending?.abort();
      return isRunning;
    },
  };
}

export type GoogleCalendarOAuth = ReturnType<typeof createGoogleCalendarOAuth> & {
  /** Whether to request the right to change events. This build only requests reading. */
  editingEnabled?: boolean;
};
export const isCancelled = (error: unknown): boolean => errorCode(error) === 'GOOGLE_CALENDAR_CANCELLED';

function verifiedProfile(reply: unknown): { sub: string; email: string } {
  // The account is accepted only if `email_verified` is the boolean true; the string "true" isn't
  // enough. Control characters are tested separately, because `\s` doesn't cover all of them, for
  // example the null character.
  const { sub, email, email_verified: isVerified } = isRecord(reply) ? reply : {};
  const isAddress =
    matches(email, /^[^\s@<>]+@[^\s@<>]+$/) && email.length <= 320 && !/[\0-\x1f\x7f]/.test(email);
  if (!matches(sub, /^[!-~]{1,255}$/) || !isAddress || isVerified !== true) {
    throw new UserError(
      'Google не подтвердил адрес аккаунта. Войдите повторно и разрешите доступ к адресу почты.',
    );
  }
  return { sub, email };
}
