/*
 * Checks export and import together through the operations of createDraftTransfer, with real files
 * in a temporary folder and profiles in memory. Each test starts with oldComputer, which exports
 * two drafts to the path in chosen; the import tests then create a second computer whose dialog
 * returns the same path. folder and chosen are set anew before each test, so the computers of one
 * test share the exported file but keep their attachments in separate folders.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import '../../../tests/quick-pass-phrases.ts';
import { createProfileInMemory } from '../../../tests/profile-in-memory.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { testDraft } from '../../../tests/test-draft.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { createDraftAttachmentStore } from '../drafts/draft-attachments.ts';
import { createLetterAttachments } from '../sending/letter-attachments.ts';
import { createDraftTransfer } from './draft-transfer.ts';

/**
 * The capital letter matters: draft files hold addresses in lower case, so the imports also show
 * that accounts are matched without regard to case.
 */
const anna = testAccount({ email: 'Anna@velmora.test', password: 'p' }, { host: 'localhost', port: 1 });
const FILE_ID = '11111111-1111-4111-8111-111111111111';
/**
 * Nine characters but 17 bytes in UTF-8. The attachment's size below is the number of bytes.
 */
const PLAN = Buffer.from('план зала');
const passphrase = 'двенадцать букв';
const REOPEN = 'Откройте файл заново, чтобы проверить список черновиков.';

let folder: string;
/**
 * The dialogs read this variable when they are called, so a test can still change their answer
 * after creating a computer.
 */
let chosen: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'drafts-'));
  chosen = join(folder, 'copy.velmora-drafts');
  onTestFinished(() => rm(folder, { recursive: true }));
});

/** Creates one of the user's computers with its own files. */
function computer(name: string, profile: Partial<ProfileDocument>, shared: { id: string }[] = []) {
  // The name serves as the account's id and as the attachment folder, so the drafts of a computer
  // need it as their accountId.
  const store = createProfileInMemory({ accounts: [{ ...anna, id: name }], ...profile });
  const attachmentStore = createDraftAttachmentStore(join(folder, name));
  const dialogs = { save: async () => chosen, open: async () => [chosen] };
  const attachments = createLetterAttachments({ ...store, dialogs, attachmentStore });
  return {
    store,
    attachmentStore,
    // The folder may not exist yet, which counts as having no files.
    files: () => readdir(join(folder, name)).catch(() => []),
    ...createDraftTransfer({ ...store, dialogs, attachments, listShared: async () => shared }),
  };
}

async function oldComputer() {
  const withPlan = testDraft('plan', {
    accountId: 'old',
    attachments: [{ id: FILE_ID, filename: 'план.txt', size: PLAN.length }],
  });
  const old = computer('old', {
    drafts: [withPlan, testDraft('short', { accountId: 'old', updatedAt: '2026-10-06T10:00:00.000Z' })],
  });
  // The draft merely names its attachment, so the bytes have to be stored before the export reads
  // them.
  await old.store.mutate((profile) => old.attachmentStore.write(profile, FILE_ID, PLAN));
  // This order is the order of the drafts in the file, and so of the items in each preview.
  await old.exportDraftArchive({ draftIds: ['plan', 'short'], passphrase });
  return old;
}

test('drafts are imported on another computer with their attachments, and the user decides about existing ones', async () => {
  await oldComputer();
  const here = computer('new', { drafts: [testDraft('short', { accountId: 'new', text: 'Здешний' })] });
  const preview = await here.previewDraftImport({ passphrase });
  // 'short' exists on this computer too and is a conflict, while 'plan' is unknown here.
  expect(preview?.items.map(({ id, status, attachmentCount }) => [id, status, attachmentCount])).toEqual([
    ['plan', 'new', 1],
    ['short', 'conflict', 0],
  ]);

  const token = preview?.token ?? '';
  const choices = [
    { id: 'plan', action: 'import' as const },
    { id: 'short', action: 'copy' as const },
  ];
  expect(await here.applyDraftImport({ token, choices })).toEqual({ count: 2, replaced: 0, copies: 1 });
  const profile = await here.store.load();
  const { drafts = [] } = profile;
  // The last entry is the local draft, which keeps its text because 'short' came in as a copy.
  expect(drafts.map(({ accountId, text }) => [accountId, text])).toEqual([
    ['new', 'Текст'],
    ['new', 'Текст'],
    ['new', 'Здешний'],
  ]);
  // The copy received an id of its own, so it doesn't collide with the local 'short'.
  expect(new Set(drafts.map(({ id }) => id)).size).toBe(3);
  const [plan] = drafts.find(({ id }) => id === 'plan')?.attachments ?? [];
  if (!plan) throw new Error('The attachment is missing');
  const stored = await here.attachmentStore.read(profile, plan);
  expect(stored.equals(PLAN)).toBe(true);
  // A finished import gives up its preview, so a token works for one successful import.
  await expect(here.applyDraftImport({ token, choices })).rejects.toThrow(REOPEN);
});

test.each([
  { change: 'another phrase', phrase: 'другие двенадцать', says: 'Проверьте фразу и файл' },
  { change: 'a changed byte', at: 60, says: 'Проверьте фразу и файл' },
  { change: 'a missing byte', cut: 1, says: 'Некорректный файл черновиков' },
])('an import file with $change is refused', async ({ phrase = passphrase, at, cut, says }) => {
  await oldComputer();
  const bytes = await readFile(chosen);
  // Flips the lowest bit. Byte 60 lies behind the 28-byte header in the block with the drafts, so
  // decryption fails with the same message as for a wrong phrase.
  if (at) bytes[at] = (bytes[at] ?? 0) ^ 1;
  // Without its last byte the file still yields its header and drafts, but it is one byte shorter
  // than the attachment sizes require, hence the other message.
  await writeFile(chosen, bytes.subarray(0, bytes.length - (cut ?? 0)));
  await expect(computer('new', {}).previewDraftImport({ passphrase: phrase })).rejects.toThrow(says);
});

test('an export with a missing attachment fails and keeps the earlier file', async () => {
  const old = await oldComputer();
  // Recognizable content, so the last check can tell the earlier file from a new export.
  await writeFile(chosen, 'прежний');
  await old.attachmentStore.remove([FILE_ID]);
  const exporting = old.exportDraftArchive({ draftIds: ['short', 'plan'], passphrase });
  await expect(exporting).rejects.toThrow('прикрепите заново.');
  expect(String(await readFile(chosen))).toBe('прежний');
});

test('unreadable attachments are reported before the save dialog opens', async () => {
  const { store, exportDraftArchive } = await oldComputer();
  await store.mutate((profile) => void Object.assign(profile, { draftAttachmentKey: 'damaged' }));
  chosen = '';
  // 'plan' has an attachment, so the export needs the key and fails on it.
  const exporting = exportDraftArchive({ draftIds: ['short', 'plan'], passphrase });
  await expect(exporting).rejects.toThrow('Не удалось открыть ключ вложений черновиков.');
  // 'short' has no attachments, so the damaged key doesn't matter and the export gets as far as
  // the dialog.
  expect(await exportDraftArchive({ draftIds: ['short'], passphrase })).toBe(false);
});

test('an import that fails or finds a changed draft changes nothing', async () => {
  await oldComputer();
  const here = computer('new', { drafts: [testDraft('short', { accountId: 'new' })] });
  const before = await here.store.load();
  const token = (await here.previewDraftImport({ passphrase }))?.token ?? '';
  const importPlan = { token, choices: [{ id: 'plan', action: 'import' as const }] };

  here.store.failure = new Error('disk full');
  await expect(here.applyDraftImport(importPlan)).rejects.toThrow('disk full');
  expect(await here.store.load()).toEqual(before);
  // The attachment of 'plan' must be gone again, not just the change to the profile.
  expect(await here.files()).toEqual([]);

  // 'short' now differs from the draft that the preview recorded, so a choice about it has to be
  // refused.
  await here.store.mutate((profile) => {
    for (const draft of profile.drafts ?? []) draft.text = 'Дописано';
  });
  const replace = { token, choices: [{ id: 'short', action: 'replace' as const }] };
  await expect(here.applyDraftImport(replace)).rejects.toThrow('Черновики или аккаунты изменились.');
  // The refusal leaves the preview open, and nothing about 'plan' has changed, so the same token
  // still imports it.
  expect(await here.applyDraftImport(importPlan)).toMatchObject({ count: 1 });
});

test("an old copy of a letter that the sync service has isn't imported over it", async () => {
  await oldComputer();
  // The service is said to have 'plan', while this profile doesn't know it.
  const here = computer('new', {}, [{ id: 'plan' }]);
  const token = (await here.previewDraftImport({ passphrase }))?.token ?? '';
  await here.applyDraftImport({ token, choices: [{ id: 'plan', action: 'import' }] });
  // The draft does arrive, but under a new id.
  expect((await here.store.load()).drafts?.map(({ id }) => id)).not.toContain('plan');
});

test('an import never overwrites a draft that may have been sent or can be recovered', async () => {
  await oldComputer();
  const here = computer('new', {
    drafts: [testDraft('short', { accountId: 'new', sending: { is: 'handed over' } })],
    draftRecovery: [testDraft('plan', { accountId: 'new' })],
  });
  const preview = await here.previewDraftImport({ passphrase });
  const token = preview?.token ?? '';
  // 'plan' counts as new because recovery copies aren't among the drafts. Its id is in use all the
  // same, so the import below has to change it.
  expect(preview?.items.map(({ status }) => status)).toEqual(['new', 'protected']);
  const replace = { token, choices: [{ id: 'short', action: 'replace' as const }] };
  // A protected draft doesn't offer this action, so the choice is refused before the import
  // starts.
  await expect(here.applyDraftImport(replace)).rejects.toThrow('Выберите доступное действие');
  await here.applyDraftImport({ token, choices: [{ id: 'plan', action: 'import' }] });
  expect((await here.store.load()).drafts?.map(({ id }) => id)).not.toContain('plan');
});

test("closing the dialog during an import doesn't interrupt it", async () => {
  await oldComputer();
  const here = computer('new', {});
  const token = (await here.previewDraftImport({ passphrase }))?.token ?? '';
  // Not awaited: the call runs up to its first wait, and the import is in progress during the next
  // two calls.
  const importing = here.applyDraftImport({ token, choices: [{ id: 'plan', action: 'import' }] });
  await expect(here.previewDraftImport({ passphrase })).rejects.toThrow('Дождитесь окончания импорта.');
  // Returns when the import has ended, since closing the preview waits for it.
  await here.discardDraftImport(token);
  expect(await importing).toMatchObject({ count: 1 });
  expect(await here.files()).toHaveLength(1);
});

test('an opened import file is discarded after ten minutes', async () => {
  await oldComputer();
  // Has to precede the preview, which sets its timer through these functions. Other timers stay
  // real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const here = computer('new', {});
  const token = (await here.previewDraftImport({ passphrase }))?.token ?? '';
  // As long as PREVIEW_LASTS_MS. The async variant also lets promise callbacks run, so the preview
  // is given up before the next step.
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  const choices = [{ id: 'plan', action: 'import' as const }];
  await expect(here.applyDraftImport({ token, choices })).rejects.toThrow(REOPEN);
});
