/*
 * Runs the browser sign-in of the mail accounts against imitated Google services and checks what
 * these accept, refuse and record. Every test gets fresh services with one registered client from
 * `signIn`, and the first one steers the outcome through `google.person`. Codes and refresh tokens
 * go straight to the token endpoint with `askToken`, which allows wrong combinations to be tried.
 * `google.malformed` tells a badly formed request from one that was merely refused.
 */
import { expect, test } from 'vitest';
import { browserCode } from '../../main/accounts/sign-in/browser-code.ts';
import { createMailOAuth } from '../../main/accounts/sign-in/mail-oauth.ts';
import { mailOAuthProvider } from '../../main/accounts/sign-in/mail-oauth-providers.ts';
import { createProfileInMemory } from '../profile-in-memory.ts';
import { createGoogleServices } from './google-services.ts';
import { CALENDAR_LIST_SCOPE, READ_EVENTS_SCOPE } from './sign-in.ts';

function signIn() {
  const google = createGoogleServices();
  const client = google.addClient(7001);
  const oauth = createMailOAuth({
    ...createProfileInMemory(),
    openExternal: google.openBrowser,
    fetchImpl: google.fetch,
    env: {},
  });
  // The last argument hands the grant back unchanged, so `start` resolves with the address and
  // tokens that a test reads.
  const start = () => oauth.authorize('gmail', client, undefined, async (grant) => grant);
  /** `fields` are sent to the token endpoint along with the client. */
  async function askToken(fields: Record<string, string>, { clientId, clientSecret } = client) {
    // `fields` come last, so a field with the same name would replace the client's own value.
    const body = new URLSearchParams({ client_id: clientId, client_secret: clientSecret, ...fields });
    const reply = await google.fetch('https://oauth2.googleapis.com/token', { method: 'POST', body });
    // The status joins the fields of the JSON reply, so one `toMatchObject` can check both.
    return { status: reply.status, ...(await reply.json()) };
  }
  return { google, client, start, askToken };
}

test('a mailbox is signed in through the browser, where the person can refuse, limit and revoke access', async () => {
  const { google, start, askToken } = signIn();
  // An answer holds for later sign-ins too, so each case has to undo the one before it.
  google.person.answer = 'refuses';
  await expect(start()).rejects.toThrow('Вход через браузер отменён.');
  google.person.answer = 'agrees';
  google.person.withheld = ['https://mail.google.com/'];
  await expect(start()).rejects.toThrow('Разрешите доступ к почте');
  google.person.withheld = [];
  google.person.email = 'vera@gmail.com';
  const { email, accessToken, refreshToken = '' } = await start();
  expect(email).toBe('vera@gmail.com');

  // This token works for IMAP and SMTP but not for Gmail's API.
  google.addMailbox(email);
  const headers = { Authorization: `Bearer ${accessToken}` };
  const profile = await google.fetch('https://gmail.googleapis.com/gmail/v1/users/me/profile', { headers });
  expect(profile.status).toBe(403);

  const refresh = { grant_type: 'refresh_token', refresh_token: refreshToken };
  expect(await askToken(refresh)).toMatchObject({ status: 200, token_type: 'Bearer' });
  // Client 7002 identifies itself correctly but didn't receive this token, hence `invalid_grant`
  // and not `invalid_client`.
  expect(await askToken(refresh, google.addClient(7002))).toMatchObject({ error: 'invalid_grant' });
  google.revokeAccess(email);
  expect(await askToken(refresh)).toMatchObject({ status: 400, error: 'invalid_grant' });
  // Refusals and rejected grants come from well-formed requests, so none of them is recorded here.
  expect(google.malformed).toEqual([]);
});

test('a code works once, only for the client that began the sign-in', async () => {
  const { google, client, askToken } = signIn();
  // Stops before the exchange, so each call yields an unused code with its matching verifier.
  const getCode = async () => {
    const { code, verifier, redirectUri } = await browserCode({
      settings: mailOAuthProvider('gmail'),
      config: client,
      openExternal: google.openBrowser,
      scope: `openid email ${CALENDAR_LIST_SCOPE} ${READ_EVENTS_SCOPE}`,
      signal: new AbortController().signal,
      timeoutMs: 60_000,
      successMessage: '',
      cancelled: () => new Error('cancelled'),
    });
    const form = { grant_type: 'authorization_code', code, redirect_uri: redirectUri };
    return { ...form, code_verifier: verifier };
  };
  const stolen = await getCode();
  expect(await askToken({ ...stolen, code_verifier: 'guessed' })).toMatchObject({ error: 'invalid_grant' });
  // The verifier is right this time, but the failed attempt before has used up the code.
  expect(await askToken(stolen)).toMatchObject({ error: 'invalid_grant' });
  const late = await getCode();
  // A code is valid for 10 minutes, so after 11 even the right verifier doesn't help.
  google.advance(11 * 60 * 1000);
  expect(await askToken(late)).toMatchObject({ error: 'invalid_grant' });
  const { scope, access_token: accessToken } = await askToken(await getCode());
  expect(scope).toContain(READ_EVENTS_SCOPE);
  const identity = await google.fetch('https://openidconnect.googleapis.com/v1/userinfo', {
    headers: { Authorization: `Bearer ${accessToken}` },
  });
  expect(await identity.json()).toMatchObject({ email: 'anna@gmail.com', email_verified: true });
  expect(google.malformed).toEqual([]);
});

test("a malformed sign-in page doesn't redirect back", async () => {
  const { google, client } = signIn();
  // Only `redirect_uri` breaks a rule, by the slash after its port. The other values fit, such as
  // a `state` of exactly 43 characters, so the record must name this parameter.
  const query = new URLSearchParams({
    client_id: client.clientId,
    response_type: 'code',
    redirect_uri: 'http://127.0.0.1:1/',
    scope: 'openid',
    state: 's'.repeat(43),
    access_type: 'offline',
    prompt: 'consent select_account',
    code_challenge: 'c'.repeat(43),
    code_challenge_method: 'S256',
  });
  await google.openBrowser(`https://accounts.google.com/o/oauth2/v2/auth?${query}`);
  expect(google.malformed).toEqual(['sign-in page: redirect_uri']);
});
