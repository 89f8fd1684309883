import { randomUUID } from 'node:crypto';
import { beforeEach, expect, test } from 'vitest';
import { askSignedIn, type SignedIn } from './ask.ts';
import { connectMailbox } from './connections.ts';

const HOUR = 60 * 60 * 1000;
const ORDINARY = { 'X-Velmora-Draft-Write': 'ordinary' };
const ciphertext = Buffer.alloc(40).toString('base64');
const message = { to: 'boris@example.org', cc: '', bcc: '', subject: 'Привет', text: '', attachments: [] };

let { service, user, ask } = {} as SignedIn;
let connectionId: string;
beforeEach(() => {
  ({ service, user, ask } = askSignedIn());
  connectionId = connectMailbox(user, { provider: 'yandex', email: 'anna@yandex.ru' }).id;
});

async function savedDraft(baseRevision = 0, id: string = randomUUID()) {
  const content = { connectionId, baseRevision, ciphertext, attachmentIds: [] };
  const { draft } = await ask(`PUT /v1/shared-drafts/${id}`, content, ORDINARY);
  expect(draft).toMatchObject({ id, revision: baseRevision + 1, state: 'draft' });
  return `/v1/shared-drafts/${id}`;
}

test('a file is stored once, before the draft that names it', async () => {
  const [id, file] = [randomUUID(), randomUUID()];
  const bytes = new Uint8Array(50).fill(7);
  const path = `/v1/shared-drafts/${id}/attachments/${file}`;
  const content = { connectionId, baseRevision: 0, ciphertext, attachmentIds: [file] };
  expect(await ask(`PUT /v1/shared-drafts/${id}`, content, ORDINARY)).toMatchObject({ status: 404 });
  expect(await ask(`PUT ${path}?connectionId=${connectionId}`, bytes, ORDINARY)).toMatchObject({
    status: 200,
  });
  expect(await ask(`PUT ${path}?connectionId=${connectionId}`, bytes, ORDINARY)).toMatchObject({
    status: 409,
  });
  expect(await ask(`GET ${path}`)).toMatchObject({ bytes });
  expect(await ask(`PUT /v1/shared-drafts/${id}`, content, ORDINARY)).toMatchObject({ status: 200 });
  expect(service.malformed).toEqual([]);
});

test('a letter is sent once, however often its operation is repeated', async () => {
  const draft = await savedDraft();
  const operationId = randomUUID();
  const send = { baseRevision: 1, operationId, message };
  const sends = await Promise.all([ask(`POST ${draft}/send`, send), ask(`POST ${draft}/send`, send)]);
  for (const sent of sends) expect(sent.draft).toMatchObject({ state: 'sent', revision: 1, operationId });
  expect(service.sentMail).toEqual([{ user, connectionId, message }]);
  const again = { ...send, operationId: randomUUID() };
  expect(await ask(`POST ${draft}/send`, again)).toMatchObject({ status: 409, error: 'draft_conflict' });
});

test('a scheduled letter can be moved and leaves at its time', async () => {
  const draft = await savedDraft();
  const operationId = randomUUID();
  const inHours = (hours: number) => new Date(Date.now() + hours * HOUR).toISOString();
  const job = { baseRevision: 1, operationId, sendAt: inHours(1), message };
  for (let time = 0; time < 2; time += 1) {
    const { schedule } = await ask(`POST ${draft}/schedule`, job);
    expect(schedule).toMatchObject({ operationId, scheduleRevision: 1, state: 'pending' });
  }
  const move = { baseRevision: 1, operationId, scheduleRevision: 1, sendAt: inHours(3) };
  expect(await ask(`PATCH ${draft}/schedule`, move)).toMatchObject({ schedule: { scheduleRevision: 2 } });
  expect(await ask(`PATCH ${draft}/schedule`, move)).toMatchObject({ error: 'draft_conflict' });
  service.advance(2 * HOUR);
  expect(await ask('GET /v1/shared-drafts/schedule')).toMatchObject({ schedules: [{ state: 'pending' }] });
  service.advance(2 * HOUR);
  expect(await ask('GET /v1/shared-drafts/schedule')).toMatchObject({ schedules: [{ state: 'sent' }] });
  expect(await ask(`GET ${draft}`)).toMatchObject({ draft: { state: 'sent', operationId } });
  expect(service.sentMail).toHaveLength(1);
});

test('a refused letter stays a draft, an uncertain one can only be removed', async () => {
  const draft = await savedDraft();
  const send = () => ({ baseRevision: 1, operationId: randomUUID(), message });
  service.draftSettings.deliver = async () => ({ state: 'rejected' });
  expect(await ask(`POST ${draft}/send`, send())).toMatchObject({
    status: 409,
    error: 'draft_send_rejected',
  });
  service.draftSettings.deliver = async () => ({ state: 'uncertain' });
  const { operationId } = (await ask(`POST ${draft}/send`, send())).draft;
  expect(await ask(`POST ${draft}/send`, send())).toMatchObject({ error: 'draft_delivery_unknown' });
  expect(await ask(`DELETE ${draft}`, { baseRevision: 1 })).toMatchObject({
    error: 'draft_delivery_unknown',
  });
  const removed = await ask(`DELETE ${draft}`, { baseRevision: 1, operationId });
  expect(removed.draft).toMatchObject({ state: 'deleted', revision: 1 });
});

test('a paused migration stops only the drafts that are being moved', async () => {
  service.draftSettings.migrationPaused = true;
  await savedDraft();
  const content = { connectionId, baseRevision: 0, ciphertext, attachmentIds: [] };
  const migration = { 'X-Velmora-Draft-Write': 'migration' };
  const moved = await ask(`PUT /v1/shared-drafts/${randomUUID()}`, content, migration);
  expect(moved).toMatchObject({ status: 503, error: 'draft_migration_paused' });
});

test('a long list comes in pages', async () => {
  service.draftSettings.pageSize = 2;
  for (let count = 0; count < 3; count += 1) await savedDraft();
  const first = await ask('GET /v1/shared-drafts');
  const last = await ask(`GET /v1/shared-drafts/?cursor=${first.nextCursor}`);
  expect([first.drafts.length, last.drafts.length, last.nextCursor]).toEqual([2, 1, undefined]);
});
