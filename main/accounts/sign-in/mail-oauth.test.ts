/*
 * Exercises the browser sign-in and the token handling of `createMailOAuth` against a test
 * authorization server and a profile held in memory. `createService` joins the two, so a test
 * steers replies and the user's behaviour through fields of the shared `server`, then checks the
 * requests it recorded and the OAuth data left in the profile. A new server starts before each
 * test, so a field such as `tokenFailure` set in one test can't leak into the next. Accounts go
 * through `validateAccount` before they are stored or passed to the service.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createProfileInMemory } from '../../../tests/profile-in-memory.ts';
import {
  type AuthorizationServer,
  startAuthorizationServer,
} from '../../../tests/stand-ins/authorization-server.ts';
import { validateAccount } from '../mail-account.ts';
import { createMailOAuth } from './mail-oauth.ts';

let server: AuthorizationServer;
beforeEach(async () => {
  server = await startAuthorizationServer();
});
afterEach(() => server.close());

const gmailClient = { clientId: '12-a.apps.googleusercontent.com', clientSecret: 'secret' };
/**
 * Yandex gets an id but no secret. That leads the service down the path where no refresh token is
 * kept.
 */
const env = {
  VELMORA_GMAIL_CLIENT_ID: gmailClient.clientId,
  VELMORA_GMAIL_CLIENT_SECRET: gmailClient.clientSecret,
  VELMORA_YANDEX_CLIENT_ID: 'yandex-client',
};
/**
 * The id, address and client id stay the same unless `oauth` overrides the client. The service
 * compares provider, address and client id with the stored account, so two accounts made here
 * count as the same sign-in even if their refresh tokens differ.
 */
function gmailAccount(oauth: object = {}) {
  const { clientId } = gmailClient;
  return validateAccount({
    id: 'g',
    provider: 'gmail',
    email: 'anna@gmail.com',
    oauth: { clientId, ...oauth },
  });
}
/**
 * Every call builds its own profile and its own service, with nothing remembered from an earlier
 * one. A second call within a test therefore behaves like a restarted program that talks to the
 * same server.
 */
function createService(accounts = [gmailAccount({ refreshToken: 'first' })], timeoutMs = 60_000) {
  const profile = createProfileInMemory({ accounts });
  const service = createMailOAuth({
    ...profile,
    env,
    timeoutMs,
    fetchImpl: server.fetch,
    openExternal: server.openBrowser,
  });
  // Loads the profile anew at each call, so it shows the state after the latest change and not a
  // snapshot from the start.
  const storedOAuth = async () => (await profile.load()).accounts[0]?.oauth;
  return { service, profile, storedOAuth };
}

test('a new Gmail mailbox is signed in and named by Google; a known one is only signed in again', async () => {
  const { service } = createService([]);
  // The callback returns what it is given, so `authorize` resolves to the complete grant with its
  // address.
  const grant = await service.authorize('gmail', gmailClient, undefined, async (result) => result);
  expect(grant).toMatchObject({
    email: 'anna@gmail.com',
    accessToken: expect.stringMatching(/^access-/),
    refreshToken: expect.stringMatching(/^refresh-/),
  });
  expect(server.pages.at(-1)).toContain('Вход подтверждён.');

  // The profile now names another mailbox. The address passed by the caller must win, since the
  // profile isn't requested for a known account.
  server.profile = { email: 'somebody.else@gmail.com', verified_email: true };
  const again = await service.authorize('gmail', gmailClient, 'anna@gmail.com', async (result) => result);
  expect(again.email).toBe('anna@gmail.com');
  const scopes = server.authorizations.map(
    ({ searchParams }) => searchParams.get('scope')?.split(' ').length,
  );
  // The first sign-in asks for the mail scope and the address scope, the second for the mail scope
  // alone.
  expect(scopes).toEqual([2, 1]);

  // An address that Google hasn't verified is treated as missing, so a new account can't be named
  // by it.
  server.profile = { email: 'anna@gmail.com', verified_email: false };
  await expect(service.authorize('gmail', gmailClient, undefined, async () => {})).rejects.toThrow(
    'Не удалось получить адрес ящика от Google.',
  );
});

test('with a Yandex client without a secret, access ends when its token expires', async () => {
  const { service } = createService([]);
  const client = service.configuration({ accounts: [] }, 'yandex');
  // The lifetime arrives as a string here and must still give a usable `expiresAt`, which the
  // fresh account below depends on.
  server.tokenReply = { expires_in: '7200' };
  const grant = await service.authorize('yandex', client, 'anna@yandex.ru', async (result) => result);
  expect(grant.refreshToken).toBeUndefined();
  expect(server.tokenRequests[0]).not.toHaveProperty('redirect_uri');

  const account = (expiresAt: number) =>
    validateAccount({
      id: 'y',
      provider: 'yandex',
      email: 'anna@yandex.ru',
      oauth: { ...client, accessToken: grant.accessToken, accessTokenExpiresAt: expiresAt },
    });
  // Each account gets a service of its own, so the token has to come from the stored account and
  // not from memory.
  const fresh = account(grant.expiresAt);
  expect(await createService([fresh]).service.accessToken(fresh)).toBe(grant.accessToken);
  // One millisecond past its end the token is unusable. Without a refresh token the only way on is
  // a new sign-in.
  const ended = account(Date.now() - 1);
  await expect(createService([ended]).service.accessToken(ended)).rejects.toMatchObject({
    code: 'MAIL_OAUTH_SIGNIN_REQUIRED',
    message: 'Войдите через Яндекс в настройках этого почтового аккаунта.',
  });
});

// Each row changes one field of the server. The last two token failures differ on purpose: status
// 400 is an answer and reads as a refusal, while a redirect isn't followed and reads as no answer
// at all.
test.each([
  [{ tokenReply: { scope: 'openid' } }, 'Разрешите доступ к почте при входе через Google.'],
  [{ tokenReply: { expires_in: 0 } }, 'Google вернул неполные данные доступа.'],
  [{ tokenReply: { refresh_token: undefined } }, 'Продление доступа не разрешено.'],
  [{ tokenFailure: { status: 400 } }, 'Google отклонил запрос доступа.'],
  [{ tokenFailure: { status: 302, location: '/x' } }, 'Не удалось получить ответ от Google.'],
  [{ user: 'deny' }, 'Вход через браузер отменён.'],
])('a sign-in answered with %j fails with "%s" and saves nothing', async (answer, text) => {
  Object.assign(server, answer);
  const { service } = createService();
  // If the service got as far as saving, the error would read "saved" and the expected text
  // wouldn't match.
  const save = () => Promise.reject(new Error('saved'));
  await expect(service.authorize('gmail', gmailClient, undefined, save)).rejects.toThrow(text);
});

test('only one sign-in runs at a time, and it can be cancelled at every step', async () => {
  const { service } = createService();
  // A user who leaves the page unanswered keeps the first sign-in pending while the second one is
  // tried.
  server.user = 'leave';
  const waiting = service.authorize('gmail', gmailClient, undefined, async () => {});
  // The other provider is refused too, because one service shares a single slot between Gmail and
  // Yandex.
  await expect(service.authorize('yandex', gmailClient, undefined, async () => {})).rejects.toThrow(
    'Завершите открытый вход через браузер.',
  );
  service.cancel();
  await expect(waiting).rejects.toMatchObject({ code: 'MAIL_OAUTH_CANCELLED' });

  server.user = 'allow';
  // The cancellation comes during the connection test, which then fails with an error of its own.
  // The caller must still see the cancellation and not that secondary error.
  const testing = service.authorize('gmail', gmailClient, undefined, async () => {
    service.cancel();
    throw new Error('The connection was closed.');
  });
  await expect(testing).rejects.toMatchObject({ code: 'MAIL_OAUTH_CANCELLED' });
});

test('concurrent operations share one token refresh, and the new refresh token is stored', async () => {
  const { service, storedOAuth, profile } = createService();
  server.allow('first');
  const account = gmailAccount({ refreshToken: 'first' });
  // All five calls start before the first reply arrives, so they have to wait for the same
  // request.
  const tokens = await Promise.all(Array.from({ length: 5 }, () => service.accessToken(account)));
  expect(new Set(tokens).size).toBe(1);
  expect(await service.accessToken(account)).toBe(tokens[0]);
  // One request serves the five concurrent calls and the later sixth one.
  expect(server.tokenRequests).toHaveLength(1);
  expect(await storedOAuth()).toMatchObject({ refreshToken: expect.stringMatching(/^refresh-/) });

  // After a restart, only the stored data is left.
  const restarted = createService((await profile.load()).accounts);
  // A token with only 60 seconds left isn't reused, so both calls below ask the server: one
  // earlier request plus two makes three. `account` still holds the refresh token `first`, but the
  // service takes the newer one from the profile.
  server.tokenReply = { expires_in: 60 };
  await restarted.service.accessToken(account);
  await restarted.service.accessToken(account);
  expect(server.tokenRequests).toHaveLength(3);
});

test('revoked access is deleted and needs a new sign-in; a busy server changes nothing', async () => {
  const { service, storedOAuth } = createService();
  const account = gmailAccount({ refreshToken: 'first' });
  // The body says `invalid_grant`, but a status of 500 or above is taken as a temporary fault, so
  // the refresh token must survive.
  server.tokenFailure = { status: 503, body: { error: 'invalid_grant' } };
  await expect(service.accessToken(account)).rejects.toThrow('Google отклонил запрос доступа.');
  expect(await storedOAuth()).toMatchObject({ refreshToken: 'first' });

  server.tokenFailure = undefined;
  server.revokeAll();
  await expect(service.accessToken(account)).rejects.toMatchObject({ code: 'MAIL_OAUTH_SIGNIN_REQUIRED' });
  // Only the client id is left, so a later sign-in can still find its client.
  expect(await storedOAuth()).toEqual({ clientId: gmailClient.clientId });
});

test('a token refresh that ends after a new sign-in is ignored', async () => {
  const { service, storedOAuth, profile } = createService();
  server.allow('first');
  const renewal = service.accessToken(gmailAccount({ refreshToken: 'first' }));
  // The renewal isn't awaited before this change, so its reply meets a profile that already holds
  // another refresh token. Storing the late result would overwrite the newer sign-in.
  await profile.mutate((document) => {
    document.accounts = [gmailAccount({ refreshToken: 'second' })];
  });
  await expect(renewal).rejects.toMatchObject({ code: 'MAIL_OAUTH_SIGNIN_REQUIRED' });
  expect(await storedOAuth()).toMatchObject({ refreshToken: 'second' });
});

test('a token refused by the mail server is dropped, and revoked access needs a new sign-in', async () => {
  const { service, storedOAuth } = createService();
  server.allow('first');
  const account = gmailAccount({ refreshToken: 'first' });
  const refused = await service.accessToken(account);
  // A token that isn't the current one must neither drop the cached token nor cause a request.
  await service.refuseToken(account, 'the token of another sign-in');
  expect(server.tokenRequests).toHaveLength(1);
  await service.refuseToken(account, refused);
  const renewed = await service.accessToken(account);
  expect(renewed).not.toBe(refused);
  server.revokeAll();
  const withdrawn = { code: 'MAIL_OAUTH_SIGNIN_REQUIRED' };
  // Refusing a token also tries to obtain a new one, which is how the revoked access comes to
  // light here.
  await expect(service.refuseToken(account, renewed)).rejects.toMatchObject(withdrawn);
  expect(await storedOAuth()).toEqual({ clientId: gmailClient.clientId });

  // The token would last for more than eleven days by its date, but there is no refresh token.
  // Once the mail server refuses it, nothing is left to renew from.
  const oauth = { clientId: 'yandex-client', accessToken: 'only', accessTokenExpiresAt: Date.now() + 1e9 };
  const yandex = validateAccount({ id: 'y', provider: 'yandex', email: 'anna@yandex.ru', oauth });
  const other = createService([yandex]);
  await expect(other.service.refuseToken(yandex, 'only')).rejects.toMatchObject(withdrawn);
  expect(await other.storedOAuth()).toEqual({ clientId: 'yandex-client' });
});
