import { randomUUID } from 'node:crypto';
import { createServer } from 'node:http';
import { gzipSync } from 'node:zlib';
import { beforeEach, expect, test, vi } from 'vitest';
import { serveLocally } from '../../../tests/serve-locally.ts';
import { altered, lost, refused, unreachable } from '../../../tests/stand-ins/plays.ts';
import { connectMailbox } from '../../../tests/sync-service/connections.ts';
import { sharedDrafts } from '../../../tests/sync-service/draft-records.ts';
import { createSyncService, type SyncService } from '../../../tests/sync-service/sync-service.ts';
import type { SyncSession } from '../../sync/session/sync-session.ts';
import { createDraftClient, type DraftClient } from './draft-client.ts';
import { createDraftTransport } from './draft-transport.ts';
import type { SharedDraftRecord } from './shared-draft.ts';

/**
 * 100,001 bytes are cut into slices of 49,152, 49,152 and 1,697 when the file goes into a message.
 * The size isn't a multiple of three, so the base64 text ends with padding. The quotes in the name
 * have to survive JSON.
 */
const FILE = { id: randomUUID(), filename: 'смета "май".txt', size: 100_001 };
const letter = { to: 'boris@example.org', cc: '', bcc: '', subject: 'Смета', text: 'Тайна', attachments: [] };
const withFile = { ...letter, attachments: [FILE] };
/** Long enough for several pieces. */
const bytes = () => Buffer.alloc(FILE.size, 'abcde');

let service: SyncService;
let user: ReturnType<SyncService['addUser']>;
let connectionId: string;
let client: DraftClient;
let senderName: string | undefined;

beforeEach(() => {
  service = createSyncService();
  user = service.addUser({ email: 'anna@example.org', credential: 'x' });
  connectionId = connectMailbox(user, { provider: 'yandex', email: 'anna@yandex.ru' }).id;
  senderName = 'Анна';
  client = openClient();
});

/**
 * Each call opens another session of the same user, so a second client acts as another device. The
 * default for the service is read at the time of the call, which gives the one made for the
 * current test.
 */
function openClient(
  vaultKey = Buffer.alloc(32, 7).toString('base64url'),
  { origin, fetch: fetchImpl }: Pick<SyncService, 'origin' | 'fetch'> = service,
): DraftClient {
  const { token } = service.openSession(user);
  const sync: SyncSession = { serverUrl: origin, token, userId: user.id, vaultKey, credentialVersion: 2 };
  const load = async () => ({ accounts: [], sync });
  return createDraftClient({
    userId: user.id,
    vaultKey,
    ask: createDraftTransport({ load, origin, fetchImpl }).askAs(sync),
    // The name is read at each sending, so a test can change it after the client was created.
    sender: async () => ({ displayName: senderName }),
    changed() {},
  });
}

function save(changes: Partial<Parameters<DraftClient['save']>[0]> = {}): Promise<SharedDraftRecord> {
  // By default this is a new draft without files. The changes are spread last in the call, so they
  // win over these values.
  const ordinary = { files: [], isMigration: false, onSealed: async () => {} };
  const draft = { id: randomUUID(), connectionId, baseRevision: 0, content: letter };
  return client.save({ ...draft, ...ordinary, ...changes });
}
const picked = { ...FILE, read: async () => bytes() };
const saveWithFile = () => save({ content: withFile, files: [picked] });

test("a draft can be opened on the user's other device but not read by the service", async () => {
  const saved = await saveWithFile();
  const other = openClient();
  const { drafts } = await other.list();
  expect([...drafts.values()]).toEqual([saved]);
  expect(saved).toMatchObject({ revision: 1, state: 'draft', content: withFile });
  expect((await other.readAttachment(saved, FILE)).equals(bytes())).toBe(true);
  // The file repeats "abcde", so any piece of it that was uploaded unsealed would match the
  // pattern, as would the subject, the text or the file name.
  const seen = service.requests.map(({ body }) => (Buffer.isBuffer(body) ? body.toString() : body));
  expect(JSON.stringify(seen)).not.toMatch(/Тайна|abcdeabcde|смета/i);
  await expect(openClient(Buffer.alloc(32, 8).toString('base64url')).get(saved.id)).rejects.toThrow(
    'Не удалось расшифровать общий черновик. Проверьте пароль Velmora Sync.',
  );
  expect(service.malformed).toEqual([]);
});

test('drafts encrypted by earlier versions can be opened', async () => {
  // The ciphertext is bound to the user, the connection, the draft id and revision 3. A change to
  // one of these values, or to the label in the client, makes it impossible to open.
  const draft = { id: 'd', connectionId: 'c', state: 'draft', revision: 3, updatedAt: 0, attachmentIds: [] };
  const ciphertext =
    '9jSpeJv/244/CPsxohvIjgTWl1g05gcrKlMXR9ZicNuDeIb9w7SpeQc19lA2Wbg0TGRur7E9JSkdU5OvIFpDSdcMyKThWzzQsp+ce5jkq7zAE+OCYQYqkqqgxmQJL2pdy+u7ryyCRx8=';
  const sealed = Buffer.from('5ylqru4/Ihi/c7sSLgFylceB17JjY8qSN4bNNTCAuw==', 'base64');
  const old = createDraftClient({
    userId: 'u',
    vaultKey: Buffer.alloc(32, 1).toString('base64url'),
    // Path "/d" is the draft itself; the only other request here is for its attachment, which
    // comes as raw sealed bytes.
    ask: async (_, path) => (path === '/d' ? { draft: { ...draft, ciphertext } } : { sealed }),
    changed() {},
    sender: async () => ({}),
  });
  const opened = await old.get('d');
  expect(opened.content?.subject).toBe('Смета');
  expect(String(await old.readAttachment(opened, { id: 'f', size: 3 }))).toBe('abc');
});

test('an older revision or another file returned by the service is rejected', async () => {
  const first = await saveWithFile();
  const stored = sharedDrafts(user).drafts.get(first.id);
  if (!stored) throw new Error('nothing was stored');
  // The text was sealed for revision 1, and the client opens it with the revision that the record
  // claims, so the two no longer fit.
  stored.revision = 2;
  await expect(client.get(first.id)).rejects.toThrow('Не удалось расшифровать');
  sharedDrafts(user).files.get(first.id)?.set(randomUUID(), Buffer.alloc(40));
  // A map keeps the order of insertion, so the second key is the file that was just added.
  const [, other = ''] = sharedDrafts(user).files.get(first.id)?.keys() ?? [];
  await expect(client.readAttachment(first, { ...FILE, id: other, size: 12 })).rejects.toThrow(
    'Не удалось расшифровать',
  );
});

test("an answer that doesn't come from the service is reported clearly", async () => {
  service.next('GET /v1/shared-drafts', refused(200, '<html>Wi-Fi</html>'));
  await expect(client.list()).rejects.toThrow('Операция с общим черновиком не выполнена.');
});

test('a small compressed answer with half a gigabyte of data is only read up to a limit', async () => {
  const blank = gzipSync(Buffer.alloc(16 * 1024 * 1024, ' '));
  // Gzip members may follow one another and unpack to one text. Here that is 32 times 16 MB of
  // spaces inside valid JSON, so it is the size and not the syntax that has to stop the reading.
  const packed = Buffer.concat([gzipSync('{"drafts":[]'), ...Array<Buffer>(32).fill(blank), gzipSync('}')]);
  const server = createServer((_, response) => {
    response.writeHead(200, { 'Content-Encoding': 'gzip', 'Content-Length': packed.length }).end(packed);
  });
  await using packer = await serveLocally(server);
  const { origin } = service;
  client = openClient(undefined, {
    origin,
    // The client keeps the service's usual origin, and only the connection is redirected to the
    // local server.
    fetch: (address, options) =>
      fetch(`${address}`.replace(origin, `http://127.0.0.1:${packer.port}`), options),
  });
  const before = process.memoryUsage().rss;
  await expect(client.list()).rejects.toMatchObject({ status: 502 });
  expect(process.memoryUsage().rss - before).toBeLessThan(200 * 1024 * 1024);
});

test('a list that repeats the same next page ends', async () => {
  await save();
  service.always('GET /v1/shared-drafts', altered({ nextCursor: 'again' }));
  // The first page names the cursor "again", and so does the second. The client has seen it by
  // then and stops after two list requests, far below its maximum of 200 pages.
  service.always('GET /v1/shared-drafts/', refused(200, { drafts: [], nextCursor: 'again' }));
  expect((await client.list()).drafts.size).toBe(1);
  expect(service.requests.length).toBeLessThan(6);
});

test('lost answers while saving cause no duplicates', async () => {
  service.next('PUT /v1/shared-drafts/{id}/attachments/{fileId}', lost);
  const id = randomUUID();
  await expect(save({ id, content: withFile, files: [picked] })).rejects.toThrow();
  service.next('PUT /v1/shared-drafts/{id}', lost);
  const onSealed = vi.fn(async () => {});
  // The file is there from the first try, so its upload meets a 409, and the client compares the
  // contents and goes on. Then the answer for the draft itself is lost.
  await expect(save({ id, content: withFile, files: [picked], onSealed })).rejects.toThrow();
  const { revision, writing } = await client.get(id);
  expect(revision).toBe(1);
  // The mark was handed over before the request, so it identifies the stored draft as this save
  // although the call failed.
  expect(onSealed).toHaveBeenCalledWith(writing);

  await save({ id, baseRevision: 1 });
  await expect(save({ id, baseRevision: 1 })).rejects.toMatchObject({ code: 'draft_conflict', status: 409 });
});

test('a different file with an existing id is refused', async () => {
  const { id } = await saveWithFile();
  // The length is the same, so only the comparison of the bytes can tell the files apart. The
  // client then passes on the 409 of the upload.
  const files = [{ ...FILE, read: async () => Buffer.alloc(FILE.size, 'other') }];
  await expect(save({ id, baseRevision: 1, content: withFile, files })).rejects.toMatchObject({
    status: 409,
  });
});

test("a letter is sent with its attachments and the mailbox's sender name", async () => {
  await client.send(await saveWithFile());
  const [sent] = service.sentMail;
  expect(sent?.message).toEqual({
    ...letter,
    displayName: 'Анна',
    attachments: [{ filename: FILE.filename, contentBase64: bytes().toString('base64') }],
  });
  // A line break could start another mail header. The name is checked before the request is sent,
  // so the count of sent letters stays at one.
  senderName = 'Анна\nBcc: x@example.org';
  await expect(client.send(await save())).rejects.toThrow('Некорректное имя отправителя.');
  expect(service.sentMail).toHaveLength(1);
  expect(service.malformed).toEqual([]);
});

// After a lost answer or a 502 the client looks at the draft once and reports success only if it
// was sent by the same operation. A 409 is a definite refusal and is passed on without that look.
test.each([
  { what: 'it left and the answer was lost', plays: [lost], ending: 'Письмо отправлено.', letters: 1 },
  { what: 'it never arrived', plays: [unreachable()], ending: 'draft_delivery_unknown', letters: 0 },
  { what: 'the service failed', plays: [refused(502)], ending: 'draft_delivery_unknown', letters: 0 },
  {
    what: 'it was refused',
    plays: [refused(409, { error: 'draft_sending' })],
    ending: 'draft_sending',
    letters: 0,
  },
])('a letter is never sent twice automatically: $what', async ({ plays, ending, letters }) => {
  const draft = await save();
  for (const play of plays) service.next('POST /v1/shared-drafts/{id}/send', play);
  // Success gives the warning and failure gives the code, so one column of the table covers both.
  const end = await client.send(draft).then(
    ({ warning }) => warning,
    ({ code }) => code,
  );
  expect(end).toBe(ending);
  expect(service.sentMail).toHaveLength(letters);
  // Finding out the result only reads the draft. A second request to send could deliver the letter
  // twice.
  expect(service.requests.filter(({ route }) => route.endsWith('/send'))).toHaveLength(1);
});
