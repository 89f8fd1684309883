/*
 * Signs Gmail and Yandex mailboxes in through the browser and later hands out access tokens for
 * them. `authorize` obtains a code in the browser, exchanges it for a grant, finds the address if
 * it isn't known and leaves testing and saving to its caller. `accessToken` starts from the stored
 * account and either returns its stored token or lets the shared token cache renew through
 * `requestGrant`, which serves the code exchange as well. One attempt slot and one token cache
 * exist per service, so callers must share the same instance for its limits and cached tokens to
 * hold.
 */
import type { MailAccount, OAuthAccount } from '../../../shared/accounts/account.ts';
import { type BrowserSignInProvider, hasBrowserSignIn } from '../../../shared/accounts/presets.ts';
import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { createAccessTokens, storedOAuthAccount } from './access-tokens.ts';
import { browserCode } from './browser-code.ts';
import { mailOAuthProvider, type OAuthProviderSettings } from './mail-oauth-providers.ts';
import { MAIL_SIGN_IN_CONFIRMED } from './result-page.ts';
import { createSignInAttempts } from './sign-in-attempts.ts';
import { configuredClient, type MailOAuthClient } from './sign-in-clients.ts';
import type { MailOAuthEnvironment } from './sign-in-environment.ts';
import {
  isRefusedGrant,
  type OAuthGrant,
  postForm,
  RefusedGrant,
  readGrant,
  readResponse,
  TOKEN_REQUEST_TIMEOUT_MS,
} from './token-endpoint.ts';

/**
 * 90 days in seconds. It limits the token life accepted from a reply when the client has a secret.
 */
const LONGEST_TOKEN_LIFE_S = 7_776_000;

type Dependencies = ProfileStore & {
  openExternal: (address: string) => Promise<void>;
  /** An HTTP client without cookies or cache. */
  fetchImpl?: typeof fetch;
  env: MailOAuthEnvironment;
  /** The time limit for the sign-in in the browser. */
  timeoutMs?: number;
};
/** Tests the connection with the grant and saves the account. Its result is returned by `authorize`. */
type VerifyAndSave<Result> = (grant: OAuthGrant & { email: string }, signal: AbortSignal) => Promise<Result>;

export type MailOAuthService = ReturnType<typeof createMailOAuth>;

/** Connects Gmail and Yandex mailboxes through the browser and provides their access tokens. */
export function createMailOAuth(dependencies: Dependencies) {
  // The default of three minutes covers the step in the browser. The requests after it have their
  // own limit, `TOKEN_REQUEST_TIMEOUT_MS`.
  const { load, mutate, openExternal, fetchImpl = fetch, env, timeoutMs = 180_000 } = dependencies;
  // A function, so that each cancellation gets a fresh error. The browser step and the attempt
  // slot share it, and the caller sees the same code wherever the cancellation strikes.
  const cancelled = () => new UserError('Вход через браузер отменён.', { code: 'MAIL_OAUTH_CANCELLED' });
  const attempts = createSignInAttempts({
    alreadyOpen: 'Завершите открытый вход через браузер.',
    cancelled,
  });
  const tokens = createAccessTokens({ load, mutate, signInRequired });

  // Sends one request to the token endpoint; `fields` decides whether it exchanges a code or
  // renews a token. The checks run in order: no readable answer, refusal, missing mail scopes,
  // incomplete data. Only a definite refusal of a refresh token throws `RefusedGrant`; the other
  // problems become errors for the user.
  async function requestGrant(
    settings: OAuthProviderSettings,
    { clientId, clientSecret }: MailOAuthClient,
    fields: Record<string, string>,
    signal?: AbortSignal,
  ): Promise<OAuthGrant> {
    const { name, tokenUrl, scope } = settings;
    // Without a secret the field is left out altogether and not sent empty.
    const body = { client_id: clientId, ...(clientSecret && { client_secret: clientSecret }), ...fields };
    let response: Response;
    let reply: unknown;
    // Reading the body belongs to the same block as sending, so a reply that breaks off or can't
    // be read counts as no answer too.
    try {
      response = await postForm(fetchImpl, tokenUrl, body, signal);
      reply = await readResponse(response);
    } catch {
      // No `cause`: the client's error may quote the request, which contains a secret.
      throw new UnreachedServer(
        `Не удалось получить ответ от ${name}. Проверьте подключение и попробуйте снова.`,
      );
    }
    if (!response.ok) {
      // For a renewal, status 400 with a refused grant is final, while 503 with the same body is
      // not: a faulty server must not cost the user the stored access. A refused code exchange is
      // never final in this sense, as no stored token is involved.
      const final = fields.grant_type === 'refresh_token' && response.status < 500 && isRefusedGrant(reply);
      if (final) throw new RefusedGrant();
      throw new UserError(`${name} отклонил запрос доступа. Проверьте настройки OAuth и разрешения почты.`);
    }
    if (!grantsMail(reply, scope)) throw new UserError(`Разрешите доступ к почте при входе через ${name}.`);
    // Without a secret the refresh token isn't kept and the access token can't be renewed.
    // Limiting its life would only force an earlier sign-in, so the full period is used.
    const grant = readGrant(reply, clientSecret ? LONGEST_TOKEN_LIFE_S : Number.POSITIVE_INFINITY);
    if (!grant) throw new UserError(`${name} вернул неполные данные доступа.`);
    return grant;
  }

  // Asks the provider whose mailbox the grant belongs to, for an account that has no address yet.
  // A failed request, an error status, an unexpected profile and a blank address all end in the
  // same message.
  async function mailboxAddress(
    { name, profileUrl, profileAuth, profileEmail }: OAuthProviderSettings,
    { accessToken }: OAuthGrant,
    signal: AbortSignal,
  ): Promise<string> {
    // The scheme differs by provider: `Bearer` for Gmail, `OAuth` for Yandex. A redirect counts as
    // an error below, so the request with the token isn't repeated at another address.
    const headers = { Authorization: `${profileAuth} ${accessToken}`, 'Cache-Control': 'no-store' };
    // Errors are dropped, because their text could contain the token or profile data.
    const address = await fetchImpl(profileUrl, { headers, redirect: 'error', signal })
      .then(async (response) => (response.ok ? profileEmail(await readResponse(response)) : undefined))
      .catch(() => undefined);
    if (typeof address === 'string' && address.trim()) return address;
    throw new UserError(
      `Не удалось получить адрес ящика от ${name}. Разрешите доступ к адресу почты и попробуйте снова.`,
    );
  }

  // Provides a valid token for the account or fails with a request to sign in again. `account`
  // only says which sign-in the caller means; the tokens themselves come from the freshly loaded
  // profile.
  async function accessToken(account: MailAccount): Promise<string> {
    const profile = await load();
    const stored = storedOAuthAccount(profile, account.id);
    const { provider, email, oauth } = account;
    // The caller may hold an account from before a change. If provider, address or client differ
    // by now, the stored token belongs to another sign-in and must not be handed out.
    const current =
      stored?.provider === provider && stored.email === email && stored.oauth.clientId === oauth?.clientId;
    if (!stored || !current) throw signInRequired(account);
    const settings = mailOAuthProvider(provider);
    // Looks for exactly the client that the account signed in with, without falling back to the
    // default, because a refresh token is only valid for the client it was issued to.
    const client = clientFor(profile, provider, stored.oauth.clientId);
    if (!client) throw signInRequired(account);
    // A stored token without an expiry time counts as expired, since 0 is always in the past.
    const { accessToken, accessTokenExpiresAt = 0 } = stored.oauth;
    if (accessToken && accessTokenExpiresAt > Date.now()) return accessToken;
    // An access token that reaches this line has expired, and an account that stores one has to
    // sign in again. So does an account whose client has no secret, as it can't renew.
    if (accessToken || !client.clientSecret) throw signInRequired(account);
    // Passes the stored account, so the renewal starts from the latest refresh token and not from
    // the caller's copy.
    return tokens.accessToken(stored, (refreshToken) =>
      requestGrant(settings, client, { grant_type: 'refresh_token', refresh_token: refreshToken }),
    );
  }

  return {
    /** Signs in to a mailbox. `email` is set if the account already exists. */
    async authorize<Result>(
      provider: BrowserSignInProvider,
      client: MailOAuthClient,
      email: string | undefined,
      verifyAndSave: VerifyAndSave<Result>,
    ): Promise<Result> {
      // `run` refuses to start while another sign-in is open, whichever provider it is for.
      // `signal` is aborted by `cancel` and reaches every later step.
      return attempts.run(async (signal) => {
        const settings = mailOAuthProvider(provider);
        const { name, scope, emailScope, exchangeRedirect } = settings;
        // The address scope is requested only for a new account. For Gmail that makes two scopes,
        // for a known mailbox just the one for mail.
        const { code, verifier, redirectUri } = await browserCode({
          settings,
          config: client,
          email,
          scope: email ? scope : `${scope} ${emailScope}`,
          openExternal,
          signal,
          timeoutMs,
          cancelled,
          successMessage: MAIL_SIGN_IN_CONFIRMED,
        });
        // A function, because the time limit starts when the signal is created. The code exchange
        // and the profile request thus each get the full time.
        const deadline = () => AbortSignal.any([signal, AbortSignal.timeout(TOKEN_REQUEST_TIMEOUT_MS)]);
        // The verifier proves that the code is redeemed by whoever opened the sign-in page. The
        // redirect address is repeated for Gmail and left out for Yandex.
        const fields = {
          grant_type: 'authorization_code',
          code,
          code_verifier: verifier,
          ...(exchangeRedirect && { redirect_uri: redirectUri }),
        };
        const grant = await requestGrant(settings, client, fields, deadline());
        // Without a client secret, Yandex doesn't accept refresh tokens.
        if (!client.clientSecret) delete grant.refreshToken;
        else if (!grant.refreshToken) {
          // Stops before anything is saved. Otherwise the mailbox would work until its first token
          // ended and then ask for a sign-in.
          throw new UserError(
            `Продление доступа не разрешено. Повторите вход через ${name} и подтвердите доступ к почте.`,
          );
        }
        signal.throwIfAborted();
        const address = email ?? (await mailboxAddress(settings, grant, deadline()));
        // A cancellation during the profile request must not lead on to testing and saving the
        // account.
        signal.throwIfAborted();
        return verifyAndSave({ ...grant, email: address }, signal);
      });
    },

    cancel: attempts.cancel,
    cacheGrant: tokens.remember,
    forget: tokens.forget,

    accessToken,
    /** Called when the mail server has refused the token. Fails if the user has to sign in again. */
    refuseToken: (account: MailAccount, token: string): Promise<void> =>
      tokens.refuse(account.id, token, () => accessToken(account)),

    /** The client for a sign-in, or the default one if `wantedId` is no longer configured. */
    configuration(profile: ProfileDocument, provider: string, wantedId?: string): MailOAuthClient {
      // The second lookup, without an id, finds the default client. This suits a new sign-in,
      // which isn't bound to the earlier client.
      const client = clientFor(profile, provider, wantedId) ?? clientFor(profile, provider);
      if (client) return client;
      const { name } = mailOAuthProvider(provider);
      throw new UserError(`Вход через ${name} пока недоступен.`, { code: 'MAIL_OAUTH_SETUP_REQUIRED' });
    },

    /** Whether the client that the account signed in with is still configured. */
    hasConfiguration(profile: ProfileDocument, { provider, oauth }: OAuthAccount): boolean {
      const client = clientFor(profile, provider, oauth.clientId);
      // A refresh token is of use only with the client's secret, so an account that holds one
      // needs a client with a secret. An account without one needs just the client.
      return client !== undefined && (!oauth.refreshToken || client.clientSecret !== undefined);
    },
  };

  // Gives undefined for a provider without browser sign-in, so callers can pass any provider and
  // treat it like a client that isn't configured.
  function clientFor(profile: ProfileDocument, provider: string, wantedId?: string) {
    return hasBrowserSignIn(provider) ? configuredClient(profile, provider, env, wantedId) : undefined;
  }
}

function signInRequired({ provider }: MailAccount): UserError {
  const { name } = mailOAuthProvider(provider);
  return new UserError(`Войдите через ${name} в настройках этого почтового аккаунта.`, {
    code: 'MAIL_OAUTH_SIGNIN_REQUIRED',
  });
}

/** A reply without scopes means that all requested ones were granted. */
function grantsMail(reply: unknown, scope: string): boolean {
  if (!isRecord(reply) || reply.scope === undefined) return true;
  // A scope that isn't a string gives an empty list and is refused. For Yandex, a reply with
  // `mail:imap_full` alone fails, since `mail:smtp` is missing; extra scopes and a different order
  // do no harm.
  const granted = typeof reply.scope === 'string' ? reply.scope.split(/\s+/) : [];
  return scope.split(' ').every((wanted) => granted.includes(wanted));
}
