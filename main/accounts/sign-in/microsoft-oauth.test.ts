/*
 * Follows one Outlook mailbox from sign-in through renewal to revoked access, then checks the
 * messages for token replies that can't be used. Both tests use the same authorization server,
 * which runs for the whole file and keeps its state between them. The second test replaces the
 * HTTP client, so the browser step still succeeds and only the token request fails.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { MicrosoftConfiguration } from '../../../shared/accounts/account.ts';
import { createProfileInMemory } from '../../../tests/profile-in-memory.ts';
import {
  type AuthorizationServer,
  startAuthorizationServer,
} from '../../../tests/stand-ins/authorization-server.ts';
import { validateAccount } from '../mail-account.ts';
import { createMicrosoftOAuth } from './microsoft-oauth.ts';

let server: AuthorizationServer;
beforeAll(async () => {
  server = await startAuthorizationServer();
});
afterAll(() => server.close());

const email = 'anna@outlook.com';
const configuration: MicrosoftConfiguration = {
  clientId: '0b1c2d3e-0000-4000-8000-00000000000a',
  tenant: 'common',
  mailbox: 'personal',
};

test('an Outlook mailbox is signed in, renewed, and asks for a new sign-in once revoked', async () => {
  const profile = createProfileInMemory();
  const service = createMicrosoftOAuth({
    ...profile,
    fetchImpl: server.fetch,
    openExternal: server.openBrowser,
  });
  // 90,000 seconds is more than the service accepts, so the expiry below must be cut to one day,
  // 86,400,000 ms.
  server.tokenReply = { expires_in: 90_000 };
  const grant = await service.authorize(configuration, email, async (result) => result);
  expect(grant.expiresAt - Date.now()).toBeLessThanOrEqual(86_400_000);
  const [authorization] = server.authorizations;
  expect(authorization?.pathname).toBe('/common/oauth2/v2.0/authorize');
  expect(Object.fromEntries(authorization?.searchParams ?? [])).toMatchObject({
    redirect_uri: expect.stringMatching(/^http:\/\/localhost:\d+\/velmora-oauth$/),
    response_mode: 'query',
    login_hint: email,
    prompt: 'select_account',
  });

  const { refreshToken } = grant;
  // Only the refresh token is stored. The first token below can therefore come only from
  // `cacheGrant`.
  const account = validateAccount({
    id: 'm',
    provider: 'outlook',
    email,
    oauth: { ...configuration, refreshToken },
  });
  await profile.mutate((document) => document.accounts.push(account));
  service.cacheGrant(account, grant);
  expect(await service.accessToken(account)).toBe(grant.accessToken);

  // Empties the cache, so the next call has to renew and gets a different token.
  service.forget(account.id);
  expect(await service.accessToken(account)).not.toBe(grant.accessToken);
  service.forget(account.id);
  server.revokeAll();
  await expect(service.accessToken(account)).rejects.toMatchObject({ code: 'MICROSOFT_SIGNIN_REQUIRED' });
  // The refused refresh token is gone from the profile, while client, tenant and mailbox type
  // remain for the next sign-in.
  expect((await profile.load()).accounts[0]?.oauth).toEqual(configuration);
});

test.each([
  ['network', 'Не удалось получить ответ от Microsoft. Проверьте подключение и попробуйте снова.'],
  ['page', 'Не удалось прочитать ответ Microsoft. Попробуйте снова.'],
  ['flood', 'Microsoft вернул слишком большой ответ.'],
])('after a failure of the token server (%s) the message is "%s"', async (failure, text) => {
  const service = createMicrosoftOAuth({
    ...createProfileInMemory(),
    openExternal: server.openBrowser,
    // `<html>` can't be parsed as JSON, and 200,000 spaces exceed the size limit. Both come with
    // status 502, yet the message is about the body, because it is read before the status is
    // checked.
    fetchImpl: async () => {
      if (failure === 'network') throw new TypeError('fetch failed');
      return new Response(failure === 'page' ? '<html>' : ' '.repeat(200_000), { status: 502 });
    },
  });
  await expect(service.authorize(configuration, email, async () => {})).rejects.toThrow(text);
});
