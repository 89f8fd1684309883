import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, expect, test } from 'vitest';
import type { CloudConnection, MailAccount } from '../../shared/accounts/account.ts';
import { MAX_UID } from '../../shared/mail/message.ts';
import { temporaryFolder } from '../../tests/owned-process.ts';
import { createSecretsInMemory } from '../../tests/secrets-in-memory.ts';
import { openIdentityIndex } from './identity-index.ts';

const folder = temporaryFolder('gmail-index');
afterAll(folder.remove);

const mailboxOf = (connection: Partial<CloudConnection> = {}) =>
  ({ id: 'anna', cloudConnection: { id: 'c', ownerId: 'o', ...connection } }) as MailAccount;

test('a message keeps its number after a restart, and a reconnected mailbox gets new ones', async () => {
  const path = join(folder.path, 'kept', 'index.sqlite');
  const secrets = createSecretsInMemory();
  const first = await openIdentityIndex(path, secrets);
  const { epoch, assign } = first.mailbox(mailboxOf());
  expect(epoch).toMatch(/^[1-9]\d{18,19}$/);
  expect([...assign(['b', 'a', 'b'])]).toEqual([
    ['b', 1],
    ['a', 2],
  ]);
  await first.close();

  const second = await openIdentityIndex(path, secrets);
  const again = second.mailbox(mailboxOf({ revision: 7, methodEpoch: 2 }));
  expect(again.epoch).toBe(epoch);
  expect([...again.assign(['new', 'a'])]).toEqual([
    ['new', 3],
    ['a', 2],
  ]);
  expect([again.lookup(3), again.lookup(4), again.uidFor('b'), again.uidFor('c')]).toEqual([
    'new',
    undefined,
    1,
    undefined,
  ]);
  for (const other of [mailboxOf({ id: 'c2' }), mailboxOf({ ownerId: 'o2' })]) {
    const mailbox = second.mailbox(other);
    expect(mailbox.epoch).not.toBe(epoch);
    expect(mailbox.lookup(1)).toBeUndefined();
  }
  await second.close();
  const file = new DatabaseSync(path);
  const stored = JSON.stringify(file.prepare('SELECT * FROM gmail_index_messages').all());
  expect(stored).not.toContain('new');
  file.close();
});

test('numbers are never reused, a failed list assigns none, and a swapped id is detected', async () => {
  const path = join(folder.path, 'full.sqlite');
  const index = await openIdentityIndex(path, createSecretsInMemory());
  const { assign, lookup, uidFor } = index.mailbox(mailboxOf());
  assign(['a', 'b']);
  expect(() => assign(['c', 'no id'])).toThrow('Gmail вернул некорректный ответ.');
  const file = new DatabaseSync(path);
  file.exec(`UPDATE gmail_index_mailboxes SET last_uid = ${MAX_UID - 1}`);
  expect(() => assign(['c', 'd'])).toThrow(expect.objectContaining({ code: 'GMAIL_INDEX_FULL' }));
  expect(uidFor('c')).toBeUndefined();
  expect([...assign(['a', 'c'])]).toEqual([
    ['a', 1],
    ['c', MAX_UID],
  ]);
  expect(lookup(MAX_UID)).toBe('c');

  file.exec(
    'UPDATE gmail_index_messages SET provider_id = (SELECT provider_id FROM gmail_index_messages WHERE uid = 1)',
  );
  expect(lookup(1)).toBe('a');
  expect(() => lookup(2)).toThrow('Не удалось прочитать индекс писем Gmail.');
  expect(() => lookup(0)).toThrow('Некорректный UID письма.');
  file.close();
  await index.close();
});

test.each([{ isAvailable: false }, { backend: 'basic_text' }])(
  'without a keyring (%o) nothing is kept',
  async (options) => {
    const path = join(folder.path, 'none.sqlite');
    const failure = { code: 'GMAIL_INDEX_ENCRYPTION' };
    await expect(openIdentityIndex(path, createSecretsInMemory(options))).rejects.toMatchObject(failure);
  },
);
