/*
 * Runs the vault against real files in a new directory for each test, from plain round trips to
 * damage, overlapping calls and a full disk. The tests often open a second vault on the same path,
 * so that the result has to come from the file. The vaults share one in-memory secret store, which
 * lets each open what another has written. To make a single step fail or wait, a test spreads that
 * store and replaces only `encrypt` or `decrypt`.
 */
import { spawnSync } from 'node:child_process';
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createSecretsInMemory } from '../../tests/secrets-in-memory.ts';
import { contentUnreadable } from '../shell/desktop-failures.ts';
import { validateAccount } from './mail-account.ts';
import { createVault } from './vault.ts';
import type { VaultData } from './vault-data.ts';

const isWindows = process.platform === 'win32';
let directory: string;
let path: string;
beforeEach(async () => {
  directory = await mkdtemp(join(tmpdir(), 'vault-'));
  // The folder `new` doesn't exist yet, so the first write has to create it.
  path = join(directory, 'new', 'accounts.vault');
});
afterEach(() => rm(directory, { recursive: true }));

const secrets = createSecretsInMemory();
const account = (id: string) =>
  validateAccount({ id, provider: 'mailru', email: 'anna@mail.ru', password: 'пароль' });

test('a document is stored in a file that only its owner can read', async () => {
  // The computed key makes `__proto__` an own member instead of setting the prototype, so it must
  // survive storage. The undefined `note` can't be expressed in JSON, which is why the expected
  // value below goes through JSON as well.
  const document = {
    accounts: [account('a')],
    drafts: [{ text: 'Привет', note: undefined }, 'b'],
    empty: [],
    ['__proto__']: { kept: true },
  };
  const vault = createVault({ path, secrets });
  expect(await vault.read()).toEqual({ accounts: [] });
  await vault.write(document);
  expect(await createVault({ path, secrets }).read()).toEqual(JSON.parse(JSON.stringify(document)));
  // On Windows, the permissions of the user's folder protect the file.
  if (!isWindows) expect((await stat(path)).mode & 0o777).toBe(0o600);
  // A write leaves no temporary file next to the vault.
  expect(await readdir(join(path, '..'))).toEqual(['accounts.vault']);
  expect((await readFile(path)).includes('пароль')).toBe(false);
  // The second call finds no file and must still succeed.
  await vault.clear();
  await vault.clear();
  expect(await vault.exists()).toBe(false);
});

test.each([
  { store: { isAvailable: false }, message: 'данные не будут сохранены. Установите связку ключей.' },
  { store: { backend: 'basic_text' }, message: 'Незащищённый backend хранения запрещён' },
])('nothing is stored without a protected secret store: $message', async ({ store, message }) => {
  const secrets = { ...createSecretsInMemory(store), advice: async () => 'Установите связку ключей.' };
  const vault = createVault({ path, secrets });
  // Without a file, reading works even if the secret store is unusable. Only the write is refused.
  expect(await vault.read()).toEqual({ accounts: [] });
  await expect(vault.write({ accounts: [] })).rejects.toThrow(message);
  expect(await vault.exists()).toBe(false);
});

test("a file that can't be decrypted stays unchanged and is never read as an empty profile", async () => {
  const vault = createVault({ path, secrets });
  await vault.write({ accounts: [] });
  const sealed = await readFile(path);
  // Each content replaces the file in turn. The read has to fail with the code of that case and
  // leave the bytes as they are.
  const failures = [
    { code: 'LOCAL_DECRYPT_FAILED', content: sealed.subarray(1), text: `переименуйте файл ${path} и` },
    { code: 'VAULT_INVALID', content: Buffer.alloc(2_000_001), text: 'Некорректный размер' },
  ];
  for (const { code, content, text } of failures) {
    await writeFile(path, content);
    await expect(vault.read()).rejects.toMatchObject({ code, message: expect.stringContaining(text) });
    expect((await readFile(path)).equals(content)).toBe(true);
  }
  // Outside Windows, `path` is a regular file here, so using it as a folder fails differently from
  // a missing file. Such an error must not be read as an empty vault.
  const outOfReach = isWindows ? 'Q:\\network drive\\accounts.vault' : join(path, 'accounts.vault');
  await expect(createVault({ path: outOfReach, secrets }).read()).rejects.toMatchObject({
    code: 'LOCAL_DECRYPT_FAILED',
  });
});

test.each<[string, (sealed: Buffer) => Buffer | undefined]>([
  ['missing', () => undefined],
  ['overwritten in the middle', (sealed) => Buffer.from(sealed).fill(0x5a, 40, 60)],
  ['cut off', (sealed) => sealed.subarray(0, 50)],
  ['empty', () => Buffer.alloc(0)],
])('a file that is %s loses only the last write', async (_, harm) => {
  const first = createVault({ path, secrets, keepsFormer: true });
  // After three writes the file holds 'third' and the kept former version 'second', so harming the
  // file costs one write.
  for (const note of ['first', 'second', 'third']) await first.write({ accounts: [account('a')], note });
  const damaged = harm(await readFile(path));
  if (damaged) await writeFile(path, damaged);
  else await rm(path);

  // Marks a document that was restored from the former version, so the expected value also proves
  // that this callback ran.
  const adaptFormer = (document: VaultData) => void Object.assign(document, { isAdapted: true });
  const vault = createVault({ path, secrets, keepsFormer: true, adaptFormer });
  const restored = { accounts: [account('a')], note: 'second', isAdapted: true };
  expect(await vault.read()).toEqual(restored);
  // This vault uses neither the former version nor the callback. It can see the adapted document
  // only if the recovery has written it back to the main file.
  expect(await createVault({ path, secrets }).read()).toEqual(restored);
  if (damaged) expect((await readFile(`${path}.damaged`)).equals(damaged)).toBe(true);
  await vault.write({ accounts: [], note: 'fourth' });
  expect(await createVault({ path, secrets }).read()).toEqual({ accounts: [], note: 'fourth' });
  await vault.clear();
  // Clearing also removes the former version and the damaged copy, not just the main file.
  expect(await readdir(join(path, '..'))).toEqual([]);
});

test('if the file is damaged during the next write, an earlier version is left', async () => {
  const vault = createVault({ path, secrets, keepsFormer: true });
  for (const note of ['first', 'second']) await vault.write({ accounts: [], note });
  let found: unknown;
  // Runs in the middle of the third write, before its content is encrypted. The file with 'second'
  // is damaged at that moment, so 'first' can be found only if the write hasn't yet given up the
  // former version.
  async function encrypt(content: Buffer): Promise<Buffer> {
    await writeFile(path, 'damaged');
    found = await vault.read();
    return secrets.encrypt(content);
  }
  const next = createVault({ path, secrets: { ...secrets, encrypt }, keepsFormer: true });
  await next.write({ accounts: [], note: 'third' });
  expect(found).toMatchObject({ note: 'first' });
});

test('a file from a newer program version is neither replaced nor set aside', async () => {
  const vault = createVault({ path, secrets, keepsFormer: true, givesWay: true });
  await vault.write({ accounts: [account('a')] });
  await vault.write({ accounts: [] });
  // This file decrypts correctly, but its provider is unknown. Although both recovery options are
  // on, the read must fail and leave the file in place, or the newer program would lose its data.
  const newer = await secrets.encrypt(Buffer.from('{"accounts":[{"id":"b","provider":"of tomorrow"}]}'));
  await writeFile(path, newer);
  await expect(vault.read()).rejects.toMatchObject({ code: 'LOCAL_DECRYPT_FAILED' });
  expect((await readFile(path)).equals(newer)).toBe(true);
});

test('the previous version of a damaged file can be read on a full disk', async () => {
  const first = createVault({ path, secrets, keepsFormer: true });
  for (const note of ['first', 'second']) await first.write({ accounts: [], note });
  await writeFile(path, 'damaged');
  // Only the first encryption fails, which is the one that would write the recovered document
  // back. The read still returns that document, and the later write can encrypt again.
  const encrypt = vi.fn(secrets.encrypt).mockRejectedValueOnce(new Error('no space left'));
  const vault = createVault({ path, secrets: { ...secrets, encrypt }, keepsFormer: true });
  expect(await vault.read()).toMatchObject({ note: 'first' });
  await vault.write({ accounts: [], note: 'third' });
  expect(await vault.read()).toMatchObject({ note: 'third' });
});

test("a single read error doesn't count as damage", async () => {
  const first = createVault({ path, secrets, keepsFormer: true });
  for (const note of ['first', 'second']) await first.write({ accounts: [], note });
  const decrypt = vi.fn(secrets.decrypt).mockRejectedValueOnce(contentUnreadable());
  const vault = createVault({ path, secrets: { ...secrets, decrypt }, keepsFormer: true });
  // 'first' here would mean that one failed decryption was enough to fall back to the former
  // version.
  expect(await vault.read()).toMatchObject({ note: 'second' });
});

test('a change stored during the recovery of a damaged file is kept', async () => {
  const first = createVault({ path, secrets, keepsFormer: true });
  for (const note of ['first', 'second']) await first.write({ accounts: [], note });
  await writeFile(path, 'damaged');
  // The gate opens once a decryption has succeeded. That decryption then holds its content for 100
  // ms, so the write below overlaps the recovery.
  const { promise: isOpened, resolve } = Promise.withResolvers<void>();
  let delay = 100;
  async function decrypt(sealed: Buffer): Promise<Buffer> {
    const content = await secrets.decrypt(sealed);
    resolve();
    await wait(delay);
    return content;
  }
  const vault = createVault({ path, secrets: { ...secrets, decrypt }, keepsFormer: true });
  const reading = vault.read();
  await isOpened;
  // The waiting decryption has already taken its 100 ms, so this shortens only later ones.
  delay = 0;
  await vault.write({ accounts: [], note: 'third' });
  await reading;
  // The recovery holds the older 'first' and must not store it over the newer 'third'.
  expect(await vault.read()).toMatchObject({ note: 'third' });
});

test('with givesWay, a damaged file is reported once and kept aside until it is removed', async () => {
  const vault = createVault({ path, secrets, givesWay: true });
  await vault.write({ accounts: [] });
  const damaged = (await readFile(path)).subarray(1);
  await writeFile(path, damaged);
  await expect(vault.read()).rejects.toMatchObject({ code: 'LOCAL_DECRYPT_FAILED' });
  // The first read has moved the file aside, and no former version is kept, so the vault now
  // counts as new.
  expect(await vault.read()).toEqual({ accounts: [] });
  expect((await readFile(`${path}.damaged`)).equals(damaged)).toBe(true);
  await vault.removeDamaged();
  expect(await readdir(join(path, '..'))).toEqual([]);
});

// The first document is one account over the limit of 100. In the last, 500,000 letters of two
// bytes each already fill the 1,000,000 bytes, and the JSON around them exceeds the limit.
test.each([
  {
    document: { accounts: Array.from({ length: 101 }, (_, id) => account(`a${id}`)) },
    message: 'Некорректный формат',
  },
  { document: { accounts: [account('a'), account('a')] }, message: 'Повторяющиеся идентификаторы' },
  { document: { accounts: [], text: 'я'.repeat(500_000) }, message: 'Хранилище превышает лимит 1 МБ' },
])('a document that could not be read again is refused: $message', async ({ document, message }) => {
  const vault = createVault({ path, secrets });
  await expect(vault.write(document)).rejects.toThrow(message);
  expect(await vault.exists()).toBe(false);
});

test('a write on a full disk keeps the old file', async ({ skip }) => {
  skip(isWindows, 'Windows has no limit on the size of a file that could play a full disk.');
  await createVault({ path, secrets }).write({ accounts: [], name: 'old' });
  // Runs in a process of its own, because the size limit would otherwise hit the test runner too.
  // The 1,000,000 bytes are far more than the 64 blocks allowed.
  const writeMore = `
    import { replaceFile } from ${JSON.stringify(import.meta.resolve('../kit/files/replace-file.ts'))};
    await replaceFile(${JSON.stringify(path)}, Buffer.alloc(1_000_000)).catch((error) => console.log(error.code));`;
  // The shell's file size limit interrupts the write, as a full disk would.
  const limited = [
    '-c',
    'ulimit -f 64; exec "$@"',
    'sh',
    process.execPath,
    '--input-type=module',
    '-e',
    writeMore,
  ];
  expect(spawnSync('sh', limited, { encoding: 'utf8' }).stdout.trim()).toBe('EFBIG');
  expect(await createVault({ path, secrets }).read()).toMatchObject({ name: 'old' });
  // The interrupted write has to remove its partial file as well.
  expect(await readdir(join(path, '..'))).toEqual(['accounts.vault']);
});

test('a failed write has a message of the program, not of the system', async () => {
  await createVault({ path, secrets }).write({ accounts: [] });
  // The vault's path is now the folder that the first write created, so no file can be put there.
  const write = createVault({ path: join(path, '..'), secrets }).write({ accounts: [] });
  await expect(write).rejects.toThrow(/^Не удалось сохранить файл: .*под этим именем есть папка\.$/);
});
