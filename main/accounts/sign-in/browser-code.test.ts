/*
 * Runs the browser sign-in without a browser. `startSignIn` catches the address that would be
 * opened, and `ask` plays the browser by sending HTTP requests to the local redirect address. The
 * state and the redirect address are read from the opened address, because the state is random and
 * the port is usually chosen by the system. The last test covers the size limit for replies that
 * `readResponse` reads.
 */
import { createServer, request } from 'node:http';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { serveLocally } from '../../../tests/serve-locally.ts';
import { type BrowserCodeSettings, browserCode } from './browser-code.ts';
import { readResponse } from './token-endpoint.ts';

/**
 * Port 0 takes any free port, so attempts don't collide. The `old=1` query is there to show that
 * the query of the authorize address is replaced, not extended.
 */
const settings: BrowserCodeSettings = {
  name: 'Почта',
  authorizeUrl: 'https://sign-in.example/authorize?old=1',
  port: 0,
  path: '/velmora-oauth',
  authorizeParams: { prompt: 'consent' },
};

/** Starts a sign-in and returns the address that was opened in the browser. */
async function startSignIn(options: Partial<Parameters<typeof browserCode>[0]> = {}) {
  // Resolved by `openExternal` below, at which point the local server is already listening.
  const opened = Promise.withResolvers<URL>();
  const attempt = new AbortController();
  const outcome = browserCode({
    settings,
    config: { clientId: 'client' },
    email: 'anna@mail.example',
    scope: 'mail smtp',
    openExternal: async (address) => opened.resolve(new URL(address)),
    signal: attempt.signal,
    timeoutMs: 60_000,
    cancelled: () => new Error('Отменено.'),
    successMessage: 'Готово.',
    ...options,
  });
  // Some attempts fail before the test awaits them. This handler prevents an unhandled rejection,
  // while `outcome` itself still rejects for the test.
  outcome.catch(() => {});
  // This would wait forever if the attempt failed before opening an address, so tests of such
  // failures call `browserCode` directly.
  const address = await opened.promise;
  const redirect = new URL(address.searchParams.get('redirect_uri') ?? '');
  const state = address.searchParams.get('state') ?? '';
  return { attempt, outcome, address, redirect, state };
}

async function ask(url: URL, options: { method?: string; host?: string } = {}) {
  const headers = options.host ? { Host: options.host } : {};
  const { promise, resolve, reject } = Promise.withResolvers<{ status: number; page: string }>();
  const sent = request(url, { method: options.method ?? 'GET', headers }, async (response) => {
    resolve({ status: response.statusCode ?? 0, page: await text(response) });
  });
  // A refused connection rejects the promise, which the check for a closed server relies on.
  sent.on('error', reject).end();
  return promise;
}

test('only a redirect with the right state ends the sign-in; other requests are ignored', async () => {
  const { outcome, address, redirect, state } = await startSignIn();
  // The state and the challenge each encode 32 bytes. In base64url without padding that takes 43
  // characters.
  expect(address.href).toMatch(
    /^https:\/\/sign-in\.example\/authorize\?client_id=client&response_type=code&redirect_uri=.*&scope=mail\+smtp&state=[\w-]{43}&code_challenge=[\w-]{43}&code_challenge_method=S256&login_hint=anna%40mail\.example&prompt=consent$/,
  );

  const at = (query: string, path = redirect.pathname) => new URL(`${path}?${query}`, redirect);
  const right = at(`state=${state}&code=secret-code`);
  // This request and the next four must leave the attempt open. A wrong method, host or path isn't
  // the redirect at all and gets 404. A wrong or repeated state gets 400 from the state check.
  expect(await ask(right, { method: 'POST' })).toMatchObject({ status: 404 });
  expect(await ask(right, { host: `localhost:${redirect.port}` })).toMatchObject({ status: 404 });
  expect(await ask(at(`state=${state}&code=c`, '/'))).toMatchObject({ status: 404 });
  expect(await ask(at('state=wrong&error=access_denied'))).toMatchObject({ status: 400 });
  expect(await ask(at(`state=${state}&state=${state}&code=c`))).toMatchObject({ status: 400 });

  const { status, page } = await ask(right);
  expect(status).toBe(200);
  expect(page).toContain('<p>Готово.</p>');
  expect(page).not.toContain('secret-code');
  const { code, redirectUri, verifier } = await outcome;
  expect({ code, redirectUri }).toEqual({ code: 'secret-code', redirectUri: redirect.href });
  expect(verifier).toMatch(/^[\w-]{43}$/);
  // The server is closed once the attempt has ended, so even the right address no longer answers.
  await expect(ask(right)).rejects.toThrow('ECONNREFUSED');
});

// Each of these redirects has the right state, so it is final and the attempt fails. Two codes
// count as none, because it would be unclear which one to use.
test.each([
  { query: 'error=access_denied', failure: 'Отменено.' },
  { query: 'error=server_error', failure: 'Почта отклонил вход. Проверьте настройки OAuth приложения.' },
  { query: 'code=one&code=two', failure: 'Код входа не получен. Повторите подключение.' },
])('a redirect with "$query" ends the sign-in with "$failure"', async ({ query, failure }) => {
  const { outcome, redirect, state } = await startSignIn();
  // A relative address with only a query keeps the path of the redirect address.
  expect(await ask(new URL(`?state=${state}&${query}`, redirect))).toMatchObject({ status: 400 });
  await expect(outcome).rejects.toThrow(failure);
});

test('a redirect address without a path has no trailing slash', async () => {
  const { outcome, address, redirect, state } = await startSignIn({ settings: { ...settings, path: '/' } });
  // `origin` has no trailing slash, whereas `href` would add one. The request below still arrives
  // with the path "/", which matches the setting.
  expect(address.searchParams.get('redirect_uri')).toBe(redirect.origin);
  await ask(new URL(`/?state=${state}&code=c`, redirect));
  expect(await outcome).toMatchObject({ code: 'c', redirectUri: redirect.origin });
});

test('a cancellation, a timeout and a missing browser have different messages', async () => {
  const { attempt, outcome } = await startSignIn();
  // The reason given here doesn't reach the user: the error comes from `cancelled`.
  attempt.abort(new Error('reason'));
  await expect(outcome).rejects.toThrow('Отменено.');

  // No redirect is sent, so the timer ends this attempt after 20 ms.
  const late = await startSignIn({ timeoutMs: 20 });
  await expect(late.outcome).rejects.toThrow('Время входа через Почта истекло. Повторите подключение.');

  const unopened = browserCode({
    settings,
    config: { clientId: 'client' },
    scope: 'mail',
    openExternal: () => Promise.reject(new Error('no browser')),
    signal: new AbortController().signal,
    timeoutMs: 60_000,
    cancelled: () => new Error('Отменено.'),
    successMessage: '',
  });
  await expect(unopened).rejects.toThrow('Не удалось открыть системный браузер для входа через Почта.');
});

test('the message names a fixed port that another program uses', async () => {
  // Holds the port for the length of the test. `await using` releases the server at the end, even
  // if an assertion fails.
  await using other = await serveLocally(createServer());
  const { port } = other;
  const outcome = browserCode({
    settings: { ...settings, port },
    config: { clientId: 'client' },
    scope: 'mail',
    openExternal: async () => {},
    signal: new AbortController().signal,
    timeoutMs: 60_000,
    cancelled: () => new Error('Отменено.'),
    successMessage: '',
  });
  await expect(outcome).rejects.toThrow(
    `Для входа через Почта освободите локальный порт ${port} и попробуйте снова.`,
  );
});

test('a reply is read up to 128,000 bytes', async () => {
  // JSON adds two quotation marks, so `bytes - 2` letters give a body of exactly `bytes`. A body
  // of 128,000 bytes therefore parses to 127,998 characters.
  const reply = (bytes: number) => new Response(JSON.stringify('x'.repeat(bytes - 2)));
  expect(await readResponse(reply(128_000))).toHaveLength(127_998);
  await expect(readResponse(reply(128_001))).rejects.toThrow('Ответ слишком большой.');
});
