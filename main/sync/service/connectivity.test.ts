import { expect, test } from 'vitest';
import { createSyncConnectivity } from './connectivity.ts';

const reply =
  (body: string, status = 200) =>
  async () =>
    new Response(body, { status });
const never = (_url: unknown, { signal }: RequestInit = {}) =>
  new Promise<Response>((_resolve, reject) => {
    signal?.addEventListener('abort', () => reject(signal.reason));
  });

test.each([
  { name: 'a healthy service', fetch: reply('{"status":"ok"}'), reachable: true },
  { name: 'a service in maintenance', fetch: reply('{"status":"down"}'), reachable: false },
  { name: 'a failing service', fetch: reply('{"status":"ok"}', 503), reachable: false },
  { name: 'a hotel network that answers everything', fetch: reply('<html>'), reachable: false },
  { name: 'silence', fetch: never, reachable: false },
])('$name counts as reachable: $reachable', async ({ fetch, reachable }) => {
  const { checkSyncConnectivity } = createSyncConnectivity({
    fetch,
    syncOrigin: 'https://a.ru',
    timeoutMs: fetch === never ? 50 : 60_000,
  });
  expect(await checkSyncConnectivity()).toBe(reachable);
});
