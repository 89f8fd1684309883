/*
 * Covers three steps of finding a sign-in client: merging the build's file, the user's file and
 * the environment, choosing between configured and saved clients, and comparing or parsing Google
 * clients. `resolve` writes real JSON files into the shared temporary folder, reads them back
 * through `readSignInClients` and hands the result to `readMailOAuthEnvironment`. The small
 * builders make both the inputs and the expected variables from the same short names, so a row has
 * to name only the client that wins.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { parseGoogleDesktopClient, sameGoogleOAuthProject } from './google-client.ts';
import { configuredClient } from './sign-in-clients.ts';
import { readMailOAuthEnvironment, readSignInClients } from './sign-in-environment.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmora-clients-'));
});
afterAll(() => rm(folder, { recursive: true }));

const google = (name: string) => ({
  clientId: `${name}.apps.googleusercontent.com`,
  clientSecret: `${name}-secret`,
});
/**
 * The 20 header bytes and 60 filler bytes give 80, above the minimum of 64 that the resolver
 * requires. `toString` yields canonical base64, so the text also survives the comparison after
 * decoding.
 */
const sealed = Buffer.concat([
  Buffer.from('01000000d08c9ddf0115d1118c7a00c04fc297eb', 'hex'),
  Buffer.alloc(60, 7),
]).toString('base64');

async function resolve(build: object | undefined, user: object | undefined, environment = {}) {
  const file = async (name: string, content: object | undefined) => {
    const path = join(folder, name);
    // All rows share the two file names, so the file of the previous row has to go first. Without
    // new content, the reader then meets a missing file.
    await rm(path, { force: true });
    if (content) await writeFile(path, JSON.stringify(content));
    return readSignInClients(path);
  };
  return readMailOAuthEnvironment({
    build: await file('build.json', build),
    user: await file('user.json', user),
    environment,
    // Only the exact sealed text opens, so 'opened' in a result shows that the secret arrived here
    // unchanged.
    unprotectSecret: async (secret) => (secret === sealed ? 'opened' : undefined),
  });
}
const variables = (prefix: string, { clientId, clientSecret }: ReturnType<typeof google>) => ({
  [`${prefix}_CLIENT_ID`]: clientId,
  [`${prefix}_CLIENT_SECRET`]: clientSecret,
});
const gmail = (name: string) => variables('VELMORA_GMAIL', google(name));
const calendar = (name: string) => variables('VELMORA_GOOGLE_CALENDAR', google(name));
const yandex = (clientId: string, encryptedClientSecret = sealed) => ({
  yandex: { clientId, encryptedClientSecret },
});

// Two rows are easy to misread. Half a pair in the environment loses its id too: the build's id
// and secret overwrite both variables. The calendar client '1-c' is dropped although the user's
// '2-u' serves Gmail, because the build's '1-b' has the same project number 1.
test.each([
  { what: 'no file at all', environment: { VELMORA_GMAIL_CLIENT_ID: 'x' }, same: true },
  { what: "the build's client", build: { gmail: google('1-b') }, expected: gmail('1-b') },
  {
    what: "the user's client before the build's",
    build: { gmail: google('1-b') },
    user: { gmail: google('2-u') },
    expected: gmail('2-u'),
  },
  {
    what: 'a whole pair of the environment before both',
    build: { gmail: google('1-b') },
    user: { gmail: google('2-u') },
    environment: gmail('3-e'),
    expected: gmail('3-e'),
  },
  {
    what: 'the build when the environment has half a pair',
    build: { gmail: google('1-b') },
    environment: { VELMORA_GMAIL_CLIENT_ID: google('3-e').clientId },
    expected: gmail('1-b'),
  },
  {
    what: 'a calendar client of another project',
    build: { gmail: google('1-b'), googleCalendar: google('4-c') },
    expected: { ...gmail('1-b'), ...calendar('4-c') },
  },
  {
    what: 'no calendar client of the Gmail project, wherever it comes from',
    build: { gmail: google('1-b') },
    user: { gmail: google('2-u') },
    environment: calendar('1-c'),
    expected: gmail('2-u'),
  },
  {
    what: 'the Yandex client with its opened secret',
    build: yandex('ya'),
    expected: { VELMORA_YANDEX_CLIENT_ID: 'ya', VELMORA_YANDEX_CLIENT_SECRET: 'opened' },
  },
  {
    what: 'the Yandex client without a secret that is not whole',
    build: yandex('ya', `${sealed}\n`),
    expected: { VELMORA_YANDEX_CLIENT_ID: 'ya' },
  },
  {
    what: 'another Yandex client of the environment alone',
    build: yandex('ya'),
    environment: { VELMORA_YANDEX_CLIENT_ID: 'own' },
    same: true,
  },
])('sign-in uses $what', async ({ build, user, environment = {}, expected, same }) => {
  // Rows with `same` expect the environment back without additions. For the Yandex id 'own' that
  // holds because it differs from the build's 'ya', so the resolver returns before setting
  // anything.
  expect(await resolve(build, user, environment)).toEqual(same ? environment : expected);
});

// A configured client with a secret wins if no id is wanted. For 'old' the configured id doesn't
// fit, so the saved list is searched by id, not by position. For 'gone' neither source fits, and
// no other client may take its place.
test.each([
  { wanted: undefined, secret: 's', saved: ['old'], chosen: 'env' },
  { wanted: 'old', secret: 's', saved: ['new', 'old'], chosen: 'old' },
  { wanted: 'gone', secret: 's', saved: ['old'], chosen: undefined },
  { wanted: undefined, secret: '', saved: ['old'], chosen: 'env' },
  { wanted: undefined, env: '', saved: ['first', 'second'], chosen: 'first' },
])('of the clients $saved and one of the environment, $chosen serves $wanted', (row) => {
  const { wanted, saved, chosen, secret, env = 'env' } = row;
  const profile = { accounts: [], mailOAuthClients: { yandex: saved.map((clientId) => ({ clientId })) } };
  const environment = { VELMORA_YANDEX_CLIENT_ID: env, VELMORA_YANDEX_CLIENT_SECRET: secret };
  expect(configuredClient(profile, 'yandex', environment, wanted)?.clientId).toBe(chosen);
});

test("Google's clients are compared by project and read from Google's JSON file", () => {
  const id = (name: string) => google(name).clientId;
  // Only the part before the hyphen counts, so '12-a' and '12-b' belong together. Ids without a
  // hyphen are compared without regard to case.
  expect(sameGoogleOAuthProject(id('12-a'), id('12-b'))).toBe(true);
  expect(sameGoogleOAuthProject(id('a1'), id('A1'))).toBe(true);
  expect(sameGoogleOAuthProject(id('a1'), id('a2'))).toBe(false);
  const installed = { client_id: id('12-a'), client_secret: 's', project_id: 'p' };
  expect(parseGoogleDesktopClient(JSON.stringify({ installed }))?.clientId).toBe(id('12-a'));
  // A file that describes both an installed and a web client is refused as a whole, even though
  // its installed part is valid.
  expect(parseGoogleDesktopClient(JSON.stringify({ installed, web: {} }))).toBeUndefined();
});
