import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { FormattedMessage } from '../../../shared/mail/document.ts';
import { createSecretsInMemory } from '../../../tests/secrets-in-memory.ts';
import { testMessage } from '../../../tests/test-message.ts';
import { createOfflineMail, type OfflineMail } from './offline-mail.ts';

let folder: string;
let file: string;
let mail: OfflineMail;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmora-offline-'));
  file = join(folder, 'offline.vault');
  mail = createOfflineMail({ file, secrets: createSecretsInMemory() });
});
afterEach(() => rm(folder, { recursive: true }));

const message = (uid: number, text = `Текст ${uid}`, accountId = 'a'): FormattedMessage => ({
  ...testMessage(uid, { accountId, preview: 'Начало' }),
  text,
  replyTo: [],
  inReplyTo: '',
  references: [],
  attachments: [],
});
const uids = async (...accounts: string[]) => (await mail.list(new Set(accounts))).map(({ uid }) => uid);

test('the last forty opened messages are kept, the latest first', async () => {
  expect(await uids('a')).toEqual([]);
  for (let uid = 1; uid <= 41; uid += 1) await mail.save(message(uid));
  await mail.save(message(5, 'Новый текст'));
  const kept = await mail.list(new Set(['a']));
  expect(kept).toHaveLength(40);
  expect(kept[0]).toMatchObject({ uid: 5, text: 'Новый текст', truncated: false });
  expect(kept.at(-1)?.uid).toBe(2);
});

test('long texts are shortened, and together they fit into the file', async () => {
  await mail.save(message(1, ''));
  for (let uid = 2; uid <= 8; uid += 1) await mail.save(message(uid, '\u0001'.repeat(100_001)));
  const kept = await mail.list(new Set(['a']));
  expect(kept).toHaveLength(6);
  expect(kept[0]).toMatchObject({ uid: 8, truncated: true, text: '\u0001'.repeat(100_000) });
});

test('removing an account deletes its saved messages, and the file with the last one', async () => {
  await mail.save(message(1));
  await mail.save(message(2, 'Текст', 'b'));
  await mail.removeAccount('a');
  expect(await uids('a', 'b')).toEqual([2]);
  await mail.removeAccount('b');
  expect(await readdir(folder)).toEqual([]);
});

test('a damaged cache is reported, and the next opened message starts a new one', async () => {
  await mail.save(message(1));
  const sealed = await readFile(file);
  await writeFile(file, sealed.subarray(0, 100));
  await expect(uids('a')).rejects.toThrow('Данные зашифрованы другим ключом или повреждены.');
  // Otherwise the removal of the account would never be complete.
  await mail.removeAccount('b');
  await mail.save(message(2));
  expect(await uids('a')).toEqual([2]);
});

test('nothing is saved without encryption, and an unreadable cache can still be cleared', async () => {
  const open = createOfflineMail({ file, secrets: createSecretsInMemory({ backend: 'basic_text' }) });
  await expect(open.ensureAvailable()).rejects.toThrow('Шифрование офлайн-писем недоступно.');
  await expect(open.save(message(1))).rejects.toThrow('Шифрование офлайн-писем недоступно.');
  await writeFile(file, Buffer.alloc(8 * 1024 * 1024 + 1));
  await expect(mail.list(new Set(['a']))).rejects.toThrow('Размер офлайн-кэша превышает лимит.');
  await mail.clear();
  expect(await uids('a')).toEqual([]);
});
