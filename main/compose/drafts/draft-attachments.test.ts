import { randomBytes, randomUUID } from 'node:crypto';
import { copyFile, readdir, readFile, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../../../tests/owned-process.ts';
import { testDraft } from '../../../tests/test-draft.ts';
import { createDraftAttachmentStore, type DraftAttachmentStore } from './draft-attachments.ts';

const key = randomBytes(32);
const content = Buffer.from('Договор аренды');
const size = content.length;
let directory: string;
let store: DraftAttachmentStore;

beforeEach(() => {
  const folder = temporaryFolder('attachments');
  onTestFinished(folder.remove);
  directory = join(folder.path, 'new', 'folder');
  store = createDraftAttachmentStore(directory);
});

test('an attachment comes back whole and is unreadable on the disk', async () => {
  const id = randomUUID();
  await store.write(id, content, key);
  expect(await store.read({ id, size }, key)).toEqual(content);
  expect(await readdir(directory)).toEqual([`${id}.enc`]);
  expect(String(await readFile(join(directory, `${id}.enc`)))).not.toContain('Договор');
});

test('a damaged, cut or exchanged file is refused and stays', async () => {
  const [id, other] = [randomUUID(), randomUUID()];
  const path = join(directory, `${id}.enc`);
  const refused = () =>
    expect(store.read({ id, size }, key)).rejects.toThrow('Не удалось открыть вложение черновика.');
  await refused();
  await store.write(id, content, key);
  await store.write(other, content, key);
  await copyFile(join(directory, `${other}.enc`), path);
  await refused();
  await store.write(id, content, key);
  await truncate(path, size);
  await refused();
  expect(await readdir(directory)).toContain(`${id}.enc`);
  await expect(store.write('../escape', content, key)).rejects.toThrow('Некорректное вложение черновика.');
});

test('what no draft mentions and what a crash left is deleted, and nothing else', async () => {
  const [used, unused] = [randomUUID(), randomUUID()];
  await store.write(used, content, key);
  await store.write(unused, content, key);
  for (const name of [`${used}.enc.${randomUUID()}.tmp`, `${used}.enc.old`, 'notes.txt']) {
    await writeFile(join(directory, name), '');
  }
  await store.prune([testDraft('a', { attachments: [{ id: used, filename: 'a', size }] }), null]);
  expect(new Set(await readdir(directory))).toEqual(new Set([`${used}.enc`, `${used}.enc.old`, 'notes.txt']));
});
