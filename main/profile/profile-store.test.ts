/*
 * Tests how the store orders changes and what remains after failures, nested changes and crashes.
 * Most tests use a vault in memory that counts its reads and fails while an error is assigned to
 * it. The tests of list edits and crashes use the real vault in a temporary folder. Results are
 * judged both by what the store loads and by what the vault holds.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createSecretsInMemory } from '../../tests/secrets-in-memory.ts';
import { createVault, type Vault } from '../accounts/vault.ts';
import { membersOf, type ProfileDocument } from './profile-document.ts';
import { createProfileStore, type ProfileFollower } from './profile-store.ts';

/** A vault in memory that the test can inspect. */
function vaultWith(document: Partial<ProfileDocument> = {}) {
  const vault = {
    stored: { accounts: [], ...document } as ProfileDocument,
    reads: 0,
    failure: undefined as Error | undefined,
    async read() {
      vault.reads += 1;
      if (vault.failure) throw vault.failure;
      // Copied here and in `write`, as a file would do, so that the store and the vault share no
      // objects.
      return structuredClone(vault.stored);
    },
    async write(next: ProfileDocument) {
      if (vault.failure) throw vault.failure;
      vault.stored = structuredClone(next);
      return { ok: true as const };
    },
    exists: async () => true,
    clear: async () => {},
    removeDamaged: async () => {},
  };
  return vault as typeof vault & Vault;
}
const storeOn = (vault: Vault, ...followers: ProfileFollower[]) => createProfileStore({ vault, followers });

test('changes of the profile run one after another, each on the result of the previous one', async () => {
  const vault = vaultWith({ mailMutationUid: 0 });
  const store = storeOn(vault);
  const add = async (profile: ProfileDocument) => {
    const count = Number(profile.mailMutationUid);
    // Lets other work run between reading and writing the count. If the changes overlapped, each
    // would read 0 and the stored count would be 1 instead of 3.
    await new Promise(setImmediate);
    profile.mailMutationUid = count + 1;
    return count;
  };
  expect(await Promise.all([store.mutate(add), store.mutate(add), store.mutate(add)])).toEqual([0, 1, 2]);
  expect(vault).toMatchObject({ reads: 1, stored: { mailMutationUid: 3 } });
});

test('a failed change leaves the profile as it was, and the next one runs', async () => {
  const vault = vaultWith({ railFavoriteAccounts: ['a'] });
  const store = storeOn(vault);
  const before = await store.load();
  // Edits the list in place, so it would show in `before` if the change were given the loaded
  // document itself.
  const edit = (profile: ProfileDocument) => void profile.railFavoriteAccounts?.push('b');

  // Set after the load, so the document is already held and it is the write that fails.
  vault.failure = new Error('disk full');
  await expect(store.mutate(edit)).rejects.toThrow('disk full');
  // A rejection of `onFailure` takes the place of the error from the write.
  const moreExact = () => Promise.reject(new Error('Место на диске закончилось.'));
  await expect(store.mutate(edit, moreExact)).rejects.toThrow('Место на диске закончилось.');
  // The very same object is expected, which shows that the failed copies were dropped.
  expect(await store.load()).toBe(before);
  expect(before.railFavoriteAccounts).toEqual(['a']);

  vault.failure = undefined;
  // Adds a single "b", because nothing is left of the two failed attempts.
  await store.mutate(edit);
  expect(vault.stored.railFavoriteAccounts).toEqual(['a', 'b']);
});

test('an unreadable profile is read again at the next call', async () => {
  const vault = vaultWith();
  const store = storeOn(vault);
  // Set before anything was loaded, so here the read fails. The later load works only if that
  // rejection is not kept.
  vault.failure = new Error('locked');
  await expect(store.mutate(() => {})).rejects.toThrow('locked');
  vault.failure = undefined;
  expect(await store.load()).toMatchObject({ accounts: [] });
});

test('a change started inside another one fails at once; one started after it is queued', async () => {
  const vault = vaultWith();
  let later: Promise<void> | undefined;
  // A follower that fails must neither fail the stored change nor hold back the next follower.
  const broken = () => Promise.reject(new Error('broken'));
  const store = storeOn(vault, broken, (_before, after) => {
    // The later change calls the followers again, and without this condition each one would start
    // another.
    if (!membersOf(after).later)
      later = store.mutate((profile) => void Object.assign(profile, { later: true }));
  });
  // If this were queued, the outer change would wait for the inner one, which waits for the outer
  // one to finish.
  await expect(store.mutate(() => store.mutate(() => {}))).rejects.toThrow('must not start another one');
  await store.mutate((profile) => void Object.assign(profile, { first: true }));
  await later;
  expect(vault.stored).toMatchObject({ first: true, later: true });
});

test('the changed profile is stored correctly, whatever was done to the entries of its lists', async () => {
  const directory = await mkdtemp(join(tmpdir(), 'profile-'));
  const vault = createVault({ path: join(directory, 'accounts.vault'), secrets: createSecretsInMemory() });
  const store = storeOn(vault);
  type Letter = { id: number; to: { name: string }[] };
  // Each step continues from the list the previous one left. After the reversal the ids are 4, 3,
  // 2. The splice replaces 3 and gives 4, 2, 4, 2, where both letters with id 4 have equal
  // content, and the last step then changes only the first of them.
  const steps: ((letters: Letter[]) => unknown)[] = [
    (letters) => letters.push(...[1, 2, 3, 4].map((id) => ({ id, to: [{ name: 'Анна' }] }))),
    (letters) => letters[1]?.to.push({ name: 'Борис' }),
    (letters) => letters.shift(),
    (letters) => letters.reverse(),
    (letters) => Object.assign(letters[1]?.to[0] ?? {}, { name: 'Вера' }),
    (letters) => letters.splice(1, 1, { id: 2, to: [] }, { id: 4, to: [{ name: 'Анна' }] }),
    (letters) => delete (letters[0] as Partial<Letter> | undefined)?.to,
  ];
  const expected: Letter[] = [];
  await store.mutate((profile) => void Object.assign(profile, { letters: [] }));
  for (const step of steps) {
    // The same step on a plain array gives the expected list, with objects that the store doesn't
    // share.
    step(expected);
    await store.mutate((profile) => void step(membersOf(profile).letters as Letter[]));
    expect((await vault.read()).letters).toEqual(expected);
    expect(membersOf(await store.load()).letters).toEqual(expected);
  }
  await rm(directory, { recursive: true });
});

test('a crash while writing leaves the latest profile or the one before', async () => {
  const directory = await mkdtemp(join(tmpdir(), 'profile-'));
  const path = join(directory, 'accounts.vault');
  // Equal to the key in the child's script, so that this process can read what the child wrote.
  const key = Buffer.alloc(32, 7);
  // Full addresses, because a script passed with `-e` has no file from which these relative paths
  // could be resolved.
  const module = (name: string) => JSON.stringify(import.meta.resolve(name));
  const writeOnAndOn = `
    import { createProfileStore } from ${module('./profile-store.ts')};
    import { createVault } from ${module('../accounts/vault.ts')};
    import { createSecretsInMemory } from ${module('../../tests/secrets-in-memory.ts')};
    const secrets = createSecretsInMemory({ key: Buffer.alloc(32, 7) });
    const vault = createVault({ path: ${JSON.stringify(path)}, secrets });
    const store = createProfileStore({ vault });
    for (let count = 1; ; count += 1) {
      await store.mutate((profile) => { profile.count = count; profile.filler = 'x'.repeat(200_000); });
      process.stdout.write(count + '\\n');
    }`;
  for (const writes of [30, 70]) {
    const writer = spawn(process.execPath, ['--input-type=module', '-e', writeOnAndOn]);
    let told = '';
    writer.stdout.setEncoding('utf8').on('data', (text) => {
      told += text;
    });
    // Splitting gives one part more than there are finished lines: 29 lines give 30 parts and the
    // wait goes on, 30 lines give 31 and it ends.
    while (told.split('\n').length <= writes) await once(writer.stdout, 'data');
    writer.kill('SIGKILL');
    // Comes after the output has ended, so `told` then holds all that the child reported.
    await once(writer, 'close');
    const last = Number(told.trim().split('\n').at(-1));
    const { count } = await createVault({ path, secrets: createSecretsInMemory({ key }) }).read();
    // A count is printed only after its change was stored, so the kill may fall between the two.
    // If 30 was the last one told, the file may hold 30 or 31.
    expect([last, last + 1]).toContain(count);
  }
  await rm(directory, { recursive: true });
});
