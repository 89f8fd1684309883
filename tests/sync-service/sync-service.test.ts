import { expect, test } from 'vitest';
import { encryptSyncPayload } from '../../main/sync/sealing/sync-payload-envelope.ts';
import { altered, lost, refused } from '../stand-ins/plays.ts';
import { client } from './ask.ts';
import { keyState } from './data-key.ts';
import { serverCopy } from './server-copy.ts';
import { createSyncService } from './sync-service.ts';
import { newToken } from './users.ts';

const EMAIL = 'anna@example.org';
const device = { deviceName: 'Laptop', managedDataKeySupport: true };
const flags = { ...device, keyRecovery: true, dataGenerationSupport: true };
const logIn = (password: string) => ({ email: EMAIL, password, credentialVersion: 2, ...flags });

function signedIn(options?: Parameters<typeof createSyncService>[0]) {
  const service = createSyncService(options);
  const credential = newToken();
  const user = service.addUser({ email: EMAIL, credential });
  const session = service.openSession(user);
  return { service, credential, user, session, ask: client(service, session.token) };
}

test('a person registers once, signs in on two computers, and revokes one of them', async () => {
  const service = createSyncService();
  const ask = client(service);
  const password = newToken();
  const newcomer = { email: EMAIL, password, credentialVersion: 2, ...device };
  const first = await ask('POST /v1/auth/register', newcomer);
  expect(first).toMatchObject({ status: 200, user: { email: EMAIL }, managedDataKeys: true });
  expect(await ask('POST /v1/auth/register', newcomer)).toEqual({ status: 409, error: 'account_exists' });
  expect(await ask('POST /v1/auth/login', logIn(newToken()))).toMatchObject({ status: 401 });
  const second = await ask('POST /v1/auth/login', logIn(password));

  const here = client(service, second.token);
  const { devices } = await here('GET /v1/devices');
  expect(devices).toMatchObject([
    { id: first.deviceId, name: 'Laptop', current: false },
    { id: second.deviceId, current: true },
  ]);
  expect(await here(`DELETE /v1/devices/${first.deviceId}`)).toEqual({ status: 204 });
  expect(await client(service, first.token)('GET /v1/vault')).toMatchObject({ status: 401 });
  service.advance(31 * 24 * 60 * 60 * 1000);
  expect(await here('GET /v1/vault')).toMatchObject({ status: 401 });
  expect(service.malformed).toEqual([]);
});

test.each([
  {
    route: 'POST /v1/auth/login',
    body: { ...logIn(newToken()), email: 'Anna@example.org' },
    reason: 'email',
  },
  { route: 'POST /v1/auth/login', body: logIn('my own password'), reason: 'password' },
  { route: 'POST /v1/session/renew', body: { deviceName: 'Laptop', more: 1 }, reason: 'more' },
  { route: 'PUT /v1/vault', body: { baseRevision: 0, payload: { accounts: [] } }, reason: 'payload' },
  { route: 'PUT /v1/workspace', body: { baseRevision: 0, payload: 'not/padded' }, reason: 'payload' },
  { route: 'PUT /v1/workspace', body: { payload: 'AAAA' }, reason: 'baseRevision' },
])('$route refuses a wrong $reason', async ({ route, body, reason }) => {
  const { service, session } = signedIn();
  const ask = client(service, route.includes('/auth/') ? undefined : session.token);
  expect(await ask(route, body)).toMatchObject({ status: 400 });
  expect(service.malformed).toEqual([expect.stringContaining(`${route}: ${reason}`)]);
});

test('an account from before derived credentials is upgraded together with its copy', async () => {
  const service = createSyncService();
  service.addUser({ email: EMAIL, credential: 'my own password', credentialVersion: 1 });
  const ask = client(service);
  const password = newToken();
  expect(await ask('POST /v1/auth/login', logIn(password))).toMatchObject({ error: 'legacy_credentials' });
  const old = await ask('POST /v1/auth/login', {
    email: EMAIL,
    password: 'my own password',
    credentialVersion: 1,
  });
  const withToken = client(service, old.token);
  const payload = await encryptSyncPayload({ accounts: [] }, password);
  const upgrade = { password, payload, ...device };
  expect(await withToken('POST /v1/auth/upgrade', { ...upgrade, baseRevision: 1 })).toMatchObject({
    status: 409,
  });
  expect(await withToken('POST /v1/auth/upgrade', { ...upgrade, baseRevision: 0 })).toMatchObject({
    revision: 1,
  });
  expect(await withToken('GET /v1/vault')).toMatchObject({ status: 401 });
  expect(await ask('POST /v1/auth/login', logIn(password))).toMatchObject({ status: 200 });
});

test('the service keeps only the key that opens the data, and issues it to every device', async () => {
  const { service, user, credential, ask } = signedIn();
  const vaultKey = newToken();
  const payload = await encryptSyncPayload({ accounts: [] }, vaultKey);
  expect(await ask('PUT /v1/vault', { baseRevision: 0, payload })).toMatchObject({ revision: 1 });
  const mismatch = { status: 409, error: 'recovery_data_key_mismatch' };
  expect(await ask('PUT /v1/account/data-key', { vaultKey: newToken() })).toEqual(mismatch);
  expect(await ask('POST /v1/account/data-key', {})).toMatchObject({ error: 'recovery_data_locked' });
  expect(keyState(user)).toEqual({});
  for (let time = 0; time < 2; time += 1) {
    expect(await ask('PUT /v1/account/data-key', { vaultKey })).toEqual({ status: 200, vaultKey });
  }
  const elsewhere = await client(service)('POST /v1/auth/login', logIn(credential));
  expect(elsewhere.dataKey).toEqual({ status: 'managed' });
  expect(await client(service, elsewhere.token)('POST /v1/account/data-key', {})).toMatchObject({ vaultKey });
});

test('a document is replaced only with its latest revision', async () => {
  const { ask } = signedIn();
  const payload = Buffer.alloc(29).toString('base64');
  expect(await ask('GET /v1/workspace')).toEqual({ status: 200, revision: 0, payload: null });
  expect(await ask('PUT /v1/workspace', { baseRevision: 0, payload })).toEqual({ status: 200, revision: 1 });
  expect(await ask('PUT /v1/workspace', { baseRevision: 0, payload })).toMatchObject({ status: 409 });
  expect(await ask('GET /v1/workspace')).toEqual({ status: 200, revision: 1, payload });
});

test('replies are lost, changed, refused and held back as a test wants them', async () => {
  const { service, user, ask } = signedIn();
  const payload = await encryptSyncPayload({ accounts: [] }, newToken());
  service.next('PUT /v1/vault', lost);
  await expect(ask('PUT /v1/vault', { baseRevision: 0, payload })).rejects.toThrow('fetch failed');
  expect(serverCopy(user)).toEqual({ revision: 1, payload });

  const late = service.hold('GET /v1/vault');
  const overtaken = ask('GET /v1/vault');
  await late.done;
  expect(await ask('PUT /v1/vault', { baseRevision: 1, payload })).toMatchObject({ revision: 2 });
  late.release();
  expect(await overtaken).toMatchObject({ revision: 1 });

  service.next('GET /v1/vault', altered({ revision: -1 }));
  const restore = service.always('GET /v1/vault', refused(429));
  expect(await ask('GET /v1/vault')).toMatchObject({ revision: -1 });
  expect(await ask('GET /v1/vault')).toEqual({ status: 429 });
  restore();
  expect(await ask('GET /v1/vault')).toMatchObject({ revision: 2 });
});

test('a deadline and a refused redirect end a request as they do on a network', async () => {
  const { service } = signedIn();
  const address = `${service.origin}/health`;
  service.hold('GET /health');
  await expect(service.fetch(address, { signal: AbortSignal.timeout(1) })).rejects.toThrow('timeout');
  service.next('GET /health', refused(302, '', { location: 'https://elsewhere.test/' }));
  await expect(service.fetch(address, { redirect: 'error' })).rejects.toThrow('fetch failed');
  await expect(service.fetch('https://elsewhere.test/health')).rejects.toThrow('fetch failed');
});
