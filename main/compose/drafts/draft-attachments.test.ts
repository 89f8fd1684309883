import { randomUUID } from 'node:crypto';
import { copyFile, readdir, readFile, truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../../tests/owned-process.ts';
import { testDraft } from '../../../tests/test-draft.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import {
  assertStoreBudget,
  createDraftAttachmentStore,
  type DraftAttachmentStore,
  removeUnusedAttachments,
} from './draft-attachments.ts';

const content = Buffer.from('Договор аренды');
const draftWith = (id: string) => testDraft('a', { attachments: [file(id)] });
const file = (id: string) => ({ id, filename: 'договор.txt', size: content.length });
let profile: ProfileDocument;
let directory: string;
let store: DraftAttachmentStore;

beforeEach(() => {
  const folder = temporaryFolder('attachments');
  onTestFinished(folder.remove);
  profile = { accounts: [] };
  directory = join(folder.path, 'new', 'folder');
  store = createDraftAttachmentStore(directory);
});

test('an attachment is returned unchanged and stored encrypted', async () => {
  const id = randomUUID();
  await store.write(profile, id, content);
  expect(await store.read(profile, file(id))).toEqual(content);
  expect(await readdir(directory)).toEqual([`${id}.enc`]);
  expect(String(await readFile(join(directory, `${id}.enc`)))).not.toContain('Договор');
});

test('a damaged, cut or swapped attachment file is refused and not deleted', async () => {
  const [id, other] = [randomUUID(), randomUUID()];
  const path = join(directory, `${id}.enc`);
  const refused = () => expect(store.read(profile, file(id))).rejects.toThrow(/прикрепите заново\.$/);
  await store.write(profile, other, content);
  await refused();
  await store.write(profile, id, content);
  await copyFile(join(directory, `${other}.enc`), path);
  await refused();
  await store.write(profile, id, content);
  await truncate(path, content.length);
  await refused();
  expect(await readdir(directory)).toContain(`${id}.enc`);
  await expect(store.write(profile, '../escape', content)).rejects.toThrow(
    'Некорректное вложение черновика.',
  );
});

test('only files without a draft and leftovers of a crash are deleted', async () => {
  const [used, unused] = [randomUUID(), randomUUID()];
  await store.write(profile, used, content);
  await store.write(profile, unused, content);
  for (const name of [`${used}.enc.${randomUUID()}.tmp`, `${used}.enc.old`, 'notes.txt']) {
    await writeFile(join(directory, name), '');
  }
  await store.prune({ ...profile, drafts: [draftWith(used)] });
  expect(new Set(await readdir(directory))).toEqual(new Set([`${used}.enc`, `${used}.enc.old`, 'notes.txt']));
});

test('a full attachment store still accepts files of a letter that moves to the sync service', () => {
  const drafts = Array.from({ length: 10 }, () => ({ attachments: [{ size: 20 * 1024 * 1024 }] }));
  const small = { attachments: [{ size: 1 }] };
  assertStoreBudget([...drafts, { ...small, there: {} }], 'full');
  expect(() => assertStoreBudget([...drafts, small], 'full')).toThrow('full');
});

test('an attachment is deleted only when no letter of any user has it', async () => {
  const [kept, parked, copied, unused] = [randomUUID(), randomUUID(), randomUUID(), randomUUID()];
  const drafts = [kept, parked, copied, unused].map(draftWith);
  const others = {
    unfiledCopies: [{ accountId: 'anna', messageId: '<1@x>', attachments: [file(copied)] }],
    savedSyncProfiles: { other: { accounts: [], drafts: [draftWith(parked)] } },
  };
  const remove = vi.fn(async () => {});
  await removeUnusedAttachments({ remove })(
    { accounts: [], drafts, ...others },
    { accounts: [], drafts: [draftWith(kept)], ...others },
  );
  expect(remove).toHaveBeenCalledWith(new Set([unused]));
});
