/*
 * Signs Outlook mailboxes in through the browser and later provides their access tokens.
 * `authorize` gets a code in the browser, exchanges it and passes the grant to the caller's
 * `verifyAndSave`. `accessToken` checks that the caller's account still matches the stored one,
 * then leaves caching and renewal to the shared token cache, which calls back into `requestGrant`.
 * The client id and the tenant come from the account, so each request takes its endpoint and
 * client from that configuration. Attempts and cached tokens belong to one service instance, which
 * callers therefore have to share.
 */
import type { MailAccount, MicrosoftConfiguration } from '../../../shared/accounts/account.ts';
import { UserError } from '../../../shared/user-error.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { UnreachedServer } from '../../kit/unreached-server.ts';
import type { ProfileStore } from '../../profile/profile-document.ts';
import { microsoftConfiguration } from '../sign-in-servers.ts';
import { createAccessTokens, storedOAuthAccount } from './access-tokens.ts';
import { type BrowserCodeSettings, browserCode } from './browser-code.ts';
import { MAIL_SIGN_IN_CONFIRMED } from './result-page.ts';
import { createSignInAttempts } from './sign-in-attempts.ts';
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
 * Used for the browser step and for every token request. `offline_access` is what makes Microsoft
 * issue a refresh token; without it `authorize` fails.
 */
const SCOPE =
  'offline_access https://outlook.office.com/IMAP.AccessAsUser.All https://outlook.office.com/SMTP.Send';
/**
 * One day in seconds. A longer life in a reply is cut to this.
 */
const LONGEST_TOKEN_LIFE_S = 86_400;

type Dependencies = ProfileStore & {
  openExternal: (address: string) => Promise<void>;
  /** An HTTP client without cookies or cache. */
  fetchImpl?: typeof fetch;
  /** The time limit for the sign-in in the browser. */
  timeoutMs?: number;
};

export type MicrosoftOAuth = ReturnType<typeof createMicrosoftOAuth>;

/** Connects Outlook mailboxes through the browser, with a client that the user has registered. It has no secret. */
export function createMicrosoftOAuth(dependencies: Dependencies) {
  const { load, mutate, openExternal, fetchImpl = fetch, timeoutMs = 180_000 } = dependencies;
  // A function, so that each cancellation gets a fresh error, with the same code in the browser
  // step and afterwards.
  const cancelled = () => new UserError('Вход через Microsoft отменён.', { code: 'MICROSOFT_CANCELLED' });
  const attempts = createSignInAttempts({
    alreadyOpen: 'Завершите открытый вход через Microsoft.',
    cancelled,
  });
  // The cache loads and changes the profile itself: a renewed refresh token is stored and a
  // refused one removed without the caller's help.
  const tokens = createAccessTokens({ load, mutate, signInRequired });

  // Sends one request to the tenant's token endpoint, for a code exchange or a renewal depending
  // on `fields`. The result has been checked for completeness, but it may lack a refresh token;
  // `authorize` checks that itself.
  async function requestGrant(
    { clientId, tenant }: MicrosoftConfiguration,
    fields: Record<string, string>,
    signal?: AbortSignal,
  ): Promise<OAuthGrant> {
    const body = { client_id: clientId, scope: SCOPE, ...fields };
    let response: Response;
    let reply: unknown;
    try {
      response = await postForm(fetchImpl, endpoint(tenant, 'token'), body, signal);
      reply = await readResponse(response);
    } catch (error) {
      // Passes on only a message chosen by the kind of error. The original isn't attached as the
      // cause, since it could quote the code or the refresh token.
      throw new UnreachedServer(replyProblem(error));
    }
    if (!response.ok) {
      // `RefusedGrant` tells the token cache that the stored refresh token is finished. A refused
      // code exchange gets the ordinary error below, as nothing is stored for it yet.
      if (fields.grant_type === 'refresh_token' && isRefusedGrant(reply)) throw new RefusedGrant();
      throw new UserError(
        'Microsoft отклонил запрос доступа. Проверьте регистрацию приложения и разрешения IMAP и SMTP.',
      );
    }
    const grant = readGrant(reply, LONGEST_TOKEN_LIFE_S);
    if (!grant) throw new UserError('Microsoft вернул неполные данные доступа.');
    return grant;
  }

  // Provides a token for the sign-in that `account` describes. The account is compared with a
  // freshly loaded profile first, so a caller with an outdated copy is asked to sign in and
  // doesn't receive a token of another mailbox or client.
  async function accessToken(account: MailAccount): Promise<string> {
    const stored = storedOAuthAccount(await load(), account.id);
    if (!stored || stored.email !== account.email || !account.oauth) throw signInRequired();
    // Both sides are reduced to the Microsoft configuration before they are compared. If the
    // client or the tenant was changed in the meantime, for example from `common` to another
    // tenant, the stored tokens don't belong to the caller's configuration.
    const configuration = microsoftConfiguration(stored.oauth);
    const current = sameJson(configuration, microsoftConfiguration(account.oauth));
    if (!current) throw signInRequired();
    // Uses the stored account, whose refresh token may be newer than the one in the caller's copy.
    return tokens.accessToken(stored, (refreshToken) =>
      requestGrant(configuration, { grant_type: 'refresh_token', refresh_token: refreshToken }),
    );
  }

  return {
    /** Signs in to the mailbox `email`. `verifyAndSave` tests the connection, saves the account and provides the result. */
    async authorize<Result>(
      configuration: MicrosoftConfiguration,
      email: string,
      verifyAndSave: (grant: OAuthGrant, signal: AbortSignal) => Promise<Result>,
    ): Promise<Result> {
      // Fails at once if another Microsoft sign-in is open. `cancel` aborts `signal`, which every
      // step below observes.
      return attempts.run(async (signal) => {
        const { code, verifier, redirectUri } = await browserCode({
          settings: browserSettings(configuration.tenant),
          config: configuration,
          email,
          scope: SCOPE,
          openExternal,
          signal,
          timeoutMs,
          cancelled,
          successMessage: MAIL_SIGN_IN_CONFIRMED,
        });
        // The redirect address must be the one used in the browser, including the port chosen for
        // this attempt. The verifier ties the exchange to the same sign-in. The request ends on
        // cancellation or after its own time limit, whichever comes first.
        const grant = await requestGrant(
          configuration,
          { grant_type: 'authorization_code', code, redirect_uri: redirectUri, code_verifier: verifier },
          AbortSignal.any([signal, AbortSignal.timeout(TOKEN_REQUEST_TIMEOUT_MS)]),
        );
        // Checked before the account is saved, because a mailbox without a refresh token would
        // stop working as soon as its first access token ended.
        if (!grant.refreshToken) {
          throw new UserError(
            'Microsoft не разрешил продление доступа. Проверьте разрешение offline_access.',
          );
        }
        // A cancellation that arrives just after the token reply must still prevent the connection
        // test and the saving.
        signal.throwIfAborted();
        return verifyAndSave(grant, signal);
      });
    },

    cancel: attempts.cancel,
    cacheGrant: tokens.remember,
    forget: tokens.forget,

    accessToken,
    /** Called when the mail server has refused the token. Fails if the user has to sign in again. */
    refuseToken: (account: MailAccount, token: string): Promise<void> =>
      tokens.refuse(account.id, token, () => accessToken(account)),
  };
}

function browserSettings(tenant: string): BrowserCodeSettings {
  return {
    name: 'Microsoft',
    authorizeUrl: endpoint(tenant, 'authorize'),
    port: 0,
    path: '/velmora-oauth',
    // Microsoft Entra allows any port only for this host name.
    hostname: 'localhost',
    responseMode: 'query',
    authorizeParams: { prompt: 'select_account' },
    rejected: 'Microsoft отклонил вход. Проверьте регистрацию и разрешения приложения.',
    noCode: 'Microsoft не вернул код входа. Повторите подключение.',
  };
}

/**
 * The tenant becomes part of the path: `common` and `token` give `/common/oauth2/v2.0/token`. It
 * is inserted as it stands, so it has to be a valid path segment already.
 */
function endpoint(tenant: string, name: 'authorize' | 'token'): string {
  return `https://login.microsoftonline.com/${tenant}/oauth2/v2.0/${name}`;
}

/** Describes the problem without the original error, which may quote the request. */
function replyProblem(error: unknown): string {
  // A `SyntaxError` comes from a body that isn't JSON, a `UserError` from one that is too long.
  // Anything else, such as a lost connection or the time limit, counts as no answer.
  if (error instanceof SyntaxError) return 'Не удалось прочитать ответ Microsoft. Попробуйте снова.';
  if (error instanceof UserError) return 'Microsoft вернул слишком большой ответ.';
  return 'Не удалось получить ответ от Microsoft. Проверьте подключение и попробуйте снова.';
}

/**
 * Needs no account, unlike its counterpart for Gmail and Yandex, because there is just one
 * provider to name. The code lets callers recognise this case without comparing the text.
 */
function signInRequired(): UserError {
  return new UserError('Войдите через Microsoft в настройках этого почтового аккаунта.', {
    code: 'MICROSOFT_SIGNIN_REQUIRED',
  });
}
