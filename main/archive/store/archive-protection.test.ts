/*
 * Tests how the archive behaves when its files are searched for private words, damaged, swapped,
 * write-protected or out of space. Tests store letters through the archive, harm the files in its
 * directory, and then reopen the archive or read from it to see how far the harm reaches. A
 * message file or record that fails verification gives ARCHIVE_CORRUPT for requests that need it,
 * while an unusable key or index moves the archive aside to a directory ending in .damaged and
 * starts an empty one. Harm to the database file comes after close, so that no open connection
 * interferes.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { chmod, copyFile, readdir, readFile, rename, rm, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { buffer } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { openTestArchive, putLetter, type TestArchive } from '../../../tests/archive/test-archive.ts';
import { createSecretsInMemory } from '../../../tests/secrets-in-memory.ts';
import { testMessage } from '../../../tests/test-message.ts';
import { createMailArchive } from './create-mail-archive.ts';
import type { MailArchive } from './mail-archive.ts';

const letter = testMessage(1);
const indexOf = (directory: string) => join(directory, 'archive.sqlite');
/**
 * Passes on an empty result of openRaw instead of reading it, so tests can tell a missing letter
 * from a damaged one, which rejects.
 */
const read = async (archive: MailArchive) => {
  const stream = await archive.openRaw(letter);
  return stream && buffer(stream);
};

test("asking for the size of the archive doesn't create one", async () => {
  await using test = await openTestArchive();
  expect(await test.archive.storageUsage()).toMatchObject({ byAccount: {}, totalBytes: 0 });
  expect(await readdir(test.directory)).toEqual([]);
});

test('the files of the archive reveal no account, folder, address or word of a letter', async () => {
  await using test = await openTestArchive({ orderByDate: true });
  const { archive } = test;
  const secrets = {
    accountId: 'account-1f0e7d',
    folder: 'Договоры/Аренда',
    subject: 'Квартальный отчёт',
    messageId: '<secret-message-id@velmora.test>',
    preview: 'Начало письма',
  };
  const body = 'Совершенно личный текст';
  const place = [secrets.accountId, secrets.folder, '7'] as const;
  const summary = testMessage(1, secrets);
  await putLetter(archive, summary, `Subject: ${secrets.subject}\r\n\r\n${body}`);
  // The following calls write a changed flag, a folder list, a folder state, a checkpoint and scan
  // marks, so that each of these records also gets the chance to leak a word.
  await archive.patch(summary, { read: true });
  await archive.replaceFolders(secrets.accountId, [
    { path: secrets.folder, name: 'Аренда', specialUse: null, mailboxId: 'mailbox-id-77' },
  ]);
  const state = { mailboxId: 'mailbox-id-77', uidValidity: '7', backfillTo: 0, ready: true, failed: [] };
  await archive.setFolder(secrets.accountId, secrets.folder, state);
  await archive.setSyncCheckpoint(secrets.accountId, { page: 'checkpoint-token' });
  await archive.markScanSeen(...place, 'scan', [{ uid: 1 }]);
  await archive.storageUsage();

  // The archive stays open here: SQLite normally deletes the -wal and -shm files when the last
  // connection closes, and recent writes may be in the -wal file alone.
  const entries = await readdir(test.directory, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  expect(files.map(({ name }) => name)).toEqual(
    expect.arrayContaining(['archive.sqlite', 'archive.sqlite-wal', 'archive.sqlite-shm']),
  );
  expect(files).toHaveLength(4);
  const words = [
    ...Object.values(secrets),
    body,
    'Аренда',
    'boris@velmora.test',
    'Борис',
    'mailbox-id-77',
    'INBOX',
  ];
  const searched = [...words, 'checkpoint-token', '2026-01-01'];
  for (const { parentPath, name } of files) {
    const content = await readFile(join(parentPath, name));
    for (const word of searched) expect(content.includes(word), `${word} in ${name}`).toBe(false);
  }
});

/**
 * A wrong length is reported as an incomplete file, wrong content of the right length as failed
 * verification.
 */
const damages: { damage: string; harm: (file: string) => Promise<void>; problem: string }[] = [
  {
    damage: 'a flipped bit',
    harm: async (file) => {
      const content = await readFile(file);
      content[content.length - 5] = (content.at(-5) ?? 0) ^ 1;
      await writeFile(file, content);
    },
    problem: 'Не удалось проверить письмо в локальном архиве.',
  },
  { damage: 'a cut file', harm: (file) => truncate(file, 20), problem: 'Файл письма в архиве неполный.' },
  {
    damage: 'a longer file',
    // Truncating to more than the present length appends zero bytes.
    harm: (file) => truncate(file, 2000),
    problem: 'Файл письма в архиве неполный.',
  },
  {
    damage: 'the file of another message',
    harm: async () => {},
    problem: 'Не удалось проверить письмо в локальном архиве.',
  },
];
test.each(damages)('$damage is detected when the message is read', async ({ damage, harm, problem }) => {
  await using test = await openTestArchive();
  const { archive } = test;
  await putLetter(archive, letter);
  const [file = ''] = await test.messageFiles();
  await harm(file);
  if (damage.includes('another')) {
    await putLetter(archive, testMessage(2));
    const other = (await test.messageFiles()).find((path) => path !== file) ?? '';
    // The file key is derived from the blob, so an intact file put in another's place can't be
    // decrypted.
    await copyFile(other, file);
  }
  await expect(read(archive)).rejects.toMatchObject({ code: 'ARCHIVE_CORRUPT', message: problem });
});

test('a damaged or swapped record only fails requests that read it', async () => {
  await using test = await openTestArchive();
  for (const uid of [1, 2, 3]) await putLetter(test.archive, testMessage(uid));
  // Positions are a secret number plus the UID, so MIN(position) is letter 1, and the subquery
  // yields its first row, the data of letter 3. Letter 1 thus gets a record that is intact but
  // belongs elsewhere.
  await changeDatabase(
    test,
    'UPDATE messages SET data = (SELECT data FROM messages ORDER BY position DESC) WHERE position = (SELECT MIN(position) FROM messages)',
  );
  const archive = await test.reopen();
  const corrupt = { code: 'ARCHIVE_CORRUPT', message: 'Не удалось проверить данные локального архива.' };
  await expect(archive.get(letter)).rejects.toMatchObject(corrupt);
  await expect(archive.listPage('a', 'INBOX', '7')).rejects.toMatchObject(corrupt);
  // Listings start with the newest letter, so a page of one stops at letter 3 and doesn't reach
  // the swapped record of letter 1.
  const page = await archive.listPage('a', 'INBOX', '7', { limit: 1, matches: async () => true });
  expect(page).toMatchObject({ messages: [{ uid: 3 }], hasMore: true });
  // Removal has to work without a readable record; otherwise one damaged letter would keep
  // blocking full listings of the folder.
  expect(await archive.remove(letter)).toBe(true);
  expect((await archive.listPage('a', 'INBOX', '7')).messages).toHaveLength(2);
});

test.each<[string, (test: TestArchive) => Promise<void>]>([
  ['whose key is lost', (test) => changeDatabase(test, 'DELETE FROM archive_key')],
  ['whose key is damaged', (test) => changeDatabase(test, "UPDATE archive_key SET wrapped = x'00'")],
  ['without its index', ({ directory }) => rm(join(directory, 'archive.sqlite'))],
  [
    'with a foreign file as its index',
    ({ directory }) => writeFile(indexOf(directory), 'a letter'.repeat(99)),
  ],
  ['whose index is cut off', ({ directory }) => truncate(indexOf(directory), 20_000)],
])('an archive %s is replaced by a new one and kept until its mail is no longer needed', async (_, harm) => {
  await using test = await openTestArchive();
  await putLetter(test.archive, letter);
  // The archive is closed before the harm. changeDatabase closes it once more, so a second close
  // has to be harmless.
  await test.archive.close();
  await harm(test);
  const archive = await test.reopen();
  // Damage may come to light in the first request, which then fails; the second must already see
  // the new empty archive.
  expect(await archive.count('a').catch(() => archive.count('a'))).toBe(0);
  expect(await test.messageFiles()).toEqual([]);
  await putLetter(archive, letter);
  expect(await read(await test.reopen())).toEqual(await read(test.archive));

  const aside = `${test.directory}.damaged`;
  // Account b has no mail in this test. The set-aside files may hold mail of other accounts, so
  // removing b must leave them.
  await test.archive.removeAccount('b');
  expect(await readdir(join(aside, 'blobs'))).not.toEqual([]);
  await test.archive.removeUnreadable();
  await expect(readdir(aside)).rejects.toThrow('ENOENT');
});

test('an archive whose key is in another keyring is used again with that keyring', async () => {
  await using test = await openTestArchive();
  await putLetter(test.archive, letter);
  const stored = await read(test.archive);
  await test.archive.close();
  const aside = `${test.directory}.damaged`;
  const { directory } = test;
  // The second keyring meets the archive left by the first, yet the original must remain the one
  // set aside, because it is put back and read below.
  for (const keyring of [createSecretsInMemory(), createSecretsInMemory()]) {
    const elsewhere = createMailArchive({ directory, secrets: keyring });
    expect(await elsewhere.count('a')).toBe(0);
    await elsewhere.close();
  }
  await rm(directory, { recursive: true });
  await rename(aside, directory);
  expect(await read(await test.reopen())).toEqual(stored);
});

test('an index damaged during use is replaced too', async () => {
  await using test = await openTestArchive();
  // Forty letters make the index longer than 4096 * 30 = 122,880 bytes, where the damage begins.
  for (let uid = 1; uid <= 40; uid++) await putLetter(test.archive, testMessage(uid));
  await test.archive.close();
  const content = await readFile(indexOf(test.directory));
  // The first pages are read when the archive is opened, so the damage begins after them.
  await writeFile(indexOf(test.directory), content.fill(0x5a, 4096 * 30));
  const archive = await test.reopen();
  const listed = async () => (await archive.listPage('a', 'INBOX', '7')).messages;
  // The archive is only given up if it is damaged again after being reopened.
  expect(await listed().catch(listed).catch(listed)).toEqual([]);
  await putLetter(archive, letter);
  expect(await listed()).toHaveLength(1);
});

test('a write-protected archive can be read, and written again after the next start that allows it', async ({
  skip,
}) => {
  skip(process.platform === 'win32', 'Under wine, the administrator may write to protected files.');
  await using test = await openTestArchive();
  await putLetter(test.archive, letter);
  await test.archive.close();
  const index = indexOf(test.directory);
  // File modes don't stop root from writing.
  const protect = async (isProtected: boolean) =>
    process.getuid?.() === 0
      ? execFileSync('chattr', [isProtected ? '+i' : '-i', index])
      : chmod(index, isProtected ? 0o400 : 0o600);
  await protect(true);
  const archive = await test.reopen();
  const other = testMessage(2);
  // The protection is lifted even after a failed expectation, since an immutable file can't be
  // deleted with its directory.
  try {
    expect(await read(archive)).not.toBeNull();
    await expect(putLetter(archive, other)).rejects.toThrow();
  } finally {
    await protect(false);
  }
  expect(await putLetter(await test.reopen(), other)).toBe(true);
});

test('on a full disk stored letters can still be read', async ({ skip }) => {
  skip(process.platform !== 'linux', 'Only Linux lets a test have a small disk of its own.');
  await using test = await openTestArchive();
  // The small disk disappears when the program ends.
  const onSmallDisk = 'mount -t tmpfs -o size=2M tmpfs "$TMPDIR"; exec "$@"';
  const program = [
    process.execPath,
    join(import.meta.dirname, '../../../tests/archive/read-on-full-disk.ts'),
  ];
  // The user namespace maps the current user to root, which lets it mount without real privileges,
  // and the mount namespace keeps the small disk out of sight of other programs. The sh after the
  // script becomes $0, so that $@ holds the program and its argument.
  const { stdout, stderr } = spawnSync(
    'unshare',
    ['--mount', '--map-root-user', 'sh', '-c', onSmallDisk, 'sh', ...program],
    { encoding: 'utf8', env: { ...process.env, TMPDIR: test.directory } },
  );
  expect(stdout + stderr).toContain('Subject: Смета');
});

test('nothing is stored without encryption, and a closed archive refuses requests', async () => {
  await using test = await openTestArchive({ secrets: createSecretsInMemory({ backend: 'basic_text' }) });
  await expect(putLetter(test.archive, letter)).rejects.toMatchObject({
    code: 'ARCHIVE_ENCRYPTION_UNAVAILABLE',
  });
  expect(await readdir(test.directory)).toEqual([]);
  await test.archive.close();
  await expect(test.archive.count('a')).rejects.toMatchObject({ code: 'ARCHIVE_CLOSED' });
  // Free space is a question about the disk, so it is answered even after close.
  expect(await test.archive.freeSpaceBytes()).toBeGreaterThan(0);
});

/**
 * Runs a statement on the index directly, past the archive's own checks. The archive is closed
 * first and stays closed, so the caller has to reopen it.
 */
async function changeDatabase({ archive, directory }: TestArchive, statement: string): Promise<void> {
  await archive.close();
  const database = new DatabaseSync(join(directory, 'archive.sqlite'));
  database.exec(statement);
  database.close();
}
