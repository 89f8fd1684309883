/*
 * Runs the lasting index against real files in a temporary folder and damages, copies or deletes
 * them between openings. Each test starts from an index that has numbered 300 letters and
 * remembers its epoch. The same epoch after reopening means that the old numbers still count, and
 * a new one means that the index was replaced.
 */
import { copyFile, readdir, readFile, rm, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { temporaryFolder } from '../../tests/owned-process.ts';
import { createSecretsInMemory } from '../../tests/secrets-in-memory.ts';
import { keyringUnavailable } from '../shell/desktop-failures.ts';
import { createLastingIndex } from './lasting-index.ts';

const folder = temporaryFolder('gmail-damage');
afterAll(folder.remove);

const account = { id: 'anna', cloudConnection: { id: 'c', ownerId: 'o' } } as MailAccount;
const letters = Array.from({ length: 300 }, (_, index) => `letter-${index}`);

async function usedIndex(name: string) {
  const path = join(folder.path, name, 'index.sqlite');
  const secrets = createSecretsInMemory();
  // The same secrets serve each opening unless a test passes others, so a reopened index finds
  // what the first one stored there.
  const openAt = (path: string, keyring = secrets) => createLastingIndex(path, keyring);
  const open = () => openAt(path);
  const index = open();
  const { epoch, assign } = await index.numbersOf(account);
  assign(letters);
  return { path, open, openAt, index, epoch, secrets };
}

test('the numbers survive a kill during closing and a locked keyring after it', async () => {
  const { path, open, openAt, index, epoch, secrets } = await usedIndex('closing');
  // Copied before closing, while recent writes may still be only in the `-wal` file. SQLite can
  // rebuild `-shm` from it, so that file isn't copied.
  for (const ending of ['', '-wal']) await copyFile(path + ending, `${path}.killed${ending}`);
  await index.close();
  const reopened = open();
  expect((await reopened.numbersOf(account)).epoch).toBe(epoch);
  await reopened.close();

  // A locked keyring must not count as damage: `open` would then delete the index and start a new
  // one. The unlocked opening below finds the old epoch, which proves that the files were left
  // alone.
  const decrypt = () => Promise.reject(keyringUnavailable(undefined));
  const locked = openAt(`${path}.killed`, { ...secrets, decrypt });
  await expect(locked.numbersOf(account)).rejects.toMatchObject({ code: 'ENCRYPTION_UNAVAILABLE' });
  const unlocked = openAt(`${path}.killed`);
  expect((await unlocked.numbersOf(account)).epoch).toBe(epoch);
  await unlocked.close();
});

/**
 * Keeps the file's length and its first `from` bytes, so with 8192 the beginning stays readable
 * and opening may still succeed.
 */
async function fill(path: string, from: number, value: number) {
  const content = await readFile(path);
  await writeFile(path, content.fill(value, from));
}

test.each<[string, (path: string) => Promise<void>]>([
  ['is overwritten from the middle', (path) => fill(path, 8192, 0x5a)],
  ['is cut off', (path) => truncate(path, 20_000)],
  ['is full of zeros', (path) => fill(path, 0, 0)],
  ['is empty', (path) => truncate(path, 0)],
  ['is missing', (path) => rm(path)],
])('when the file %s, letters get numbers again, and none that meant another letter', async (_, harm) => {
  const { path, open, index, epoch } = await usedIndex(crypto.randomUUID());
  await index.close();
  const later = open();
  const before = await later.numbersOf(account);
  // The 300 letters took the numbers 1 to 300, so the next one gets 301 only if the count went on
  // after reopening.
  expect([before.epoch, before.assign(['later']).get('later')]).toEqual([epoch, 301]);
  await later.close();

  await harm(path);
  const mended = open();
  // Asks for the numbers anew on each call. If `assign` hits the damage, the index is discarded
  // and the call fails, and the second call then opens an empty one.
  const number = async () => (await mended.numbersOf(account)).assign(['new']).get('new');
  // Some damage is only noticed when a letter is looked up. The next refresh then creates a new index.
  const uid = await number().catch(number);
  const after = await mended.numbersOf(account);
  expect(after.epoch).not.toBe(epoch);
  // The new index counts from 1 again. The old number 301 meant `later` and now leads to no
  // letter.
  expect([uid, after.lookup(1), after.lookup(301)]).toEqual([1, 'new', undefined]);
  await mended.close();
  // The replacement must last too: a new epoch at each start would make all numbers stale every
  // time.
  const again = open();
  expect((await again.numbersOf(account)).epoch).toBe(after.epoch);
  await again.close();
});

test('a crash loses no numbers', async () => {
  const { path, openAt, index, epoch } = await usedIndex('killed');
  // Copies the files while the index is open, as a killed program would leave them.
  const copy = join(folder.path, 'copy');
  for (const ending of ['', '-wal']) await copyFile(path + ending, copy + ending);
  await index.close();
  // SQLite merges the `-wal` file into the index and removes it when the last connection closes.
  // The copies lie one folder higher, so they don't show up here.
  expect(await readdir(join(folder.path, 'killed'))).toEqual(['index.sqlite']);
  const reopened = openAt(copy);
  expect((await reopened.numbersOf(account)).epoch).toBe(epoch);
  await reopened.close();
});
