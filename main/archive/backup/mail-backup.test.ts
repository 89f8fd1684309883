import { readdirSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join, relative, sep } from 'node:path';
import { Readable } from 'node:stream';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { MessageRef } from '../../../shared/mail/message.ts';
import '../../../tests/quick-pass-phrases.ts';
import { createProfileInMemory } from '../../../tests/profile-in-memory.ts';
import { testAccount } from '../../../tests/test-account.ts';
import type { MailArchiveView } from '../view/mail-archive-view.ts';
import { createMailBackup } from './mail-backup.ts';
import { exportBackup } from './mail-backup-export.ts';
import { restoreBackup } from './mail-backup-restore.ts';
import { createUnfinishedBackup } from './unfinished-backup.ts';

const passphrase = 'двенадцать с';
const letters = new Map([
  ['INBOX', Buffer.from('Subject: 1\r\n\r\nПривет\r\n')],
  ['Проекты/Сайт: "а"', Buffer.alloc(200_000, Buffer.from([0, 255, 13, 10, 200]))],
  ['...', Buffer.from('b')],
]);
const messages = [...letters.keys()].map((folder, index): MessageRef => {
  return { accountId: index === 2 ? 'boris' : 'anna', folder, uid: index + 7, uidValidity: '1' };
});

let folder: string;
let announced: (size: number) => number;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmora-backup-'));
  announced = (size) => size;
});
afterEach(() => rm(folder, { recursive: true }));

const profile = createProfileInMemory();
const unfinished = createUnfinishedBackup(profile);
const mail: Pick<MailArchiveView, 'withRawMessages'> = {
  async withRawMessages(_account, refs, consume) {
    for (const ref of refs) {
      const source = letters.get(ref.folder) ?? Buffer.alloc(0);
      await consume(Readable.from([source]), announced(source.length), ref);
    }
  },
};
const account = async (id: string) =>
  testAccount({ email: `${id}@velmora.test`, password: '' }, { host: '', port: 1 });
const backup = createMailBackup({
  mail,
  unfinished,
  dialogs: {
    save: async () => join(folder, 'mail.velmora-mail'),
    open: async ({ directory }) => [directory ? folder : join(folder, 'mail.velmora-mail')],
  },
  account,
});

async function filesIn(directory: string): Promise<string[]> {
  const entries = await readdir(directory, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  const paths = files.map((entry) => relative(directory, join(entry.parentPath, entry.name)));
  return paths.map((path) => path.replaceAll(sep, '/')).sort();
}

test('a backup restores every message to the byte', async () => {
  const exported = await backup.exportMailBackup({ messages, passphrase });
  const file = await readFile(join(folder, 'mail.velmora-mail'));
  expect(exported).toEqual({ count: 3, bytes: file.length });
  expect(file.includes('velmora.test')).toBe(false);

  const restored = await backup.restoreMailBackup({ passphrase });
  const directory = restored?.directory ?? '';
  expect(await filesIn(directory)).toEqual([
    '1 anna@velmora.test/1 INBOX/0001-7.eml',
    '1 anna@velmora.test/2 Проекты_Сайт_ _а_/0002-8.eml',
    '2 boris@velmora.test/1 Письма/0003-9.eml',
  ]);
  const contents = await Promise.all(
    (await filesIn(directory)).map((path) => readFile(join(directory, path))),
  );
  expect(Buffer.concat(contents).equals(Buffer.concat([...letters.values()]))).toBe(true);
});

test.each([
  { damage: 'another phrase', phrase: 'другая длинная фраза', error: 'Не удалось расшифровать' },
  { damage: 'a changed byte', change: (file: Buffer) => file.writeUInt8(file.readUInt8(5000) ^ 1, 5000) },
  { damage: 'a changed number of messages', change: (file: Buffer) => file.writeUInt32BE(2, 24) },
  { damage: 'a cut file', cut: -1, error: 'повреждён или имеет неизвестный формат' },
  { damage: 'a longer file', cut: 1, error: 'повреждён или имеет неизвестный формат' },
])(
  '$damage restores nothing',
  async ({ phrase = passphrase, change, cut = 0, error = 'Не удалось расшифровать' }) => {
    await backup.exportMailBackup({ messages, passphrase });
    const path = join(folder, 'mail.velmora-mail');
    const file = await readFile(path);
    change?.(file);
    await writeFile(path, file);
    await truncate(path, file.length + cut);
    await expect(backup.restoreMailBackup({ passphrase: phrase })).rejects.toThrow(error);
    expect(await filesIn(folder)).toEqual(['mail.velmora-mail']);
  },
);

test('a backup with its messages in another order restores nothing', async () => {
  const twice = [messages[0], { ...messages[0], uid: 8 }] as MessageRef[];
  await backup.exportMailBackup({ messages: twice, passphrase });
  const path = join(folder, 'mail.velmora-mail');
  const file = await readFile(path);
  const frame = (file.length - 28) / 2;
  const swapped = [file.subarray(0, 28), file.subarray(28 + frame), file.subarray(28, 28 + frame)];
  await writeFile(path, Buffer.concat(swapped));
  await expect(backup.restoreMailBackup({ passphrase })).rejects.toThrow('Не удалось расшифровать');
});

test.each([
  { selection: 'nothing', messages: [], error: 'Выберите от 1 до 1000 писем' },
  { selection: 'a message twice', messages: [messages[0], messages[0]], error: 'повторяется письмо' },
  {
    selection: 'an old reference',
    messages: [{ ...messages[0], uidValidity: '' }],
    error: 'Обновите список писем',
  },
  { selection: 'a short phrase', messages, passphrase: 'одиннадцать', error: 'длиной от 12 до 1024' },
])('an export with $selection is refused before a dialog opens', async ({ error, ...input }) => {
  const selection = { passphrase, ...input } as Parameters<typeof backup.exportMailBackup>[0];
  await expect(backup.exportMailBackup(selection)).rejects.toThrow(error);
  expect(await readdir(folder)).toEqual([]);
});

test('a message of unexpected length stops the export and keeps the earlier backup', async () => {
  await writeFile(join(folder, 'mail.velmora-mail'), 'старая копия');
  for (const difference of [-1, 1]) {
    announced = (size) => size + difference;
    await expect(backup.exportMailBackup({ messages, passphrase })).rejects.toThrow('полное содержимое');
  }
  expect(await readdir(folder)).toEqual(['mail.velmora-mail']);
  expect(await readFile(join(folder, 'mail.velmora-mail'), 'utf8')).toBe('старая копия');
});

test('the next start removes what a killed export or restore has left', async () => {
  await backup.exportMailBackup({ messages, passphrase });
  let left: string[] = [];
  const kill = () => {
    left = readdirSync(folder).filter((name) => name.startsWith('.'));
    throw new Error('killed');
  };
  const killed = { account, mail: { withRawMessages: async () => kill() } };
  const path = join(folder, 'mail.velmora-mail');
  for (const run of [
    () => exportBackup(killed, [messages], path, passphrase, unfinished.note),
    () => restoreBackup(path, passphrase, async () => folder, kill, unfinished.note),
  ]) {
    await expect(run()).rejects.toThrow('killed');
    const { unfinishedBackup = '' } = await profile.load();
    expect(left).toEqual([basename(unfinishedBackup)]);
    // This run has removed it, which a killed program can't.
    await mkdir(unfinishedBackup);
    await createUnfinishedBackup(profile).remove();
    expect(await readdir(folder)).toEqual(['mail.velmora-mail']);
  }
});
