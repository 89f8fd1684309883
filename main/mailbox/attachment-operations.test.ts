/*
 * Runs the attachment operations and the preview check against a real temporary folder, with the
 * profile in memory and the dialogs, the queue and all mail reads faked. Tests call `openMessage`
 * to wire these together; it hands back the operations, the profile store and the list of save
 * dialogs that were asked for. A chosen path, a local stream or a callback during the read then
 * steers one save into the case under test. What counts afterwards is the state of the disk: the
 * content of the target file and the names left beside it.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { EncodedAttachment } from '../../shared/mail/message.ts';
import { UserError } from '../../shared/user-error.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import type { FileDialogs } from '../shell/desktop-shell.ts';
import { createAttachmentOperations } from './attachment-operations.ts';
import { attachmentPreview } from './attachment-preview.ts';

const account = validateAccount({ id: 'a', provider: 'mailru', email: 'anna@mail.ru', password: 'x' });
/**
 * The `uidValidity` must not be '0', because the ZIP operation refuses such a reference before it
 * reads anything.
 */
const message = { accountId: 'a', folder: 'INBOX', uid: 5, uidValidity: '7' };

let folder: string;
// Each test gets an empty folder, so `savedFiles` also reveals temporary files that a failed save
// leaves behind.
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmora-save-'));
});
afterEach(async () => {
  await rm(folder, { recursive: true });
});

/** Wine stores the mark of a downloaded file as a separate file next to it. */
const savedFiles = async () => (await readdir(folder)).filter((name) => !name.endsWith(':Zone.Identifier'));

/** Returns the operations for a message with two attachments. `duringRead` runs while the server answers. */
function openMessage({
  path = join(folder, 'файл'),
  duringRead = async () => {},
  local = undefined as Readable | undefined,
  filename = 'счёт.pdf',
} = {}) {
  const store = createProfileInMemory({ accounts: [account] });
  const asked: Parameters<FileDialogs['save']>[0][] = [];
  // Both attachments decode to the two bytes "ok". The media type has capitals and a parameter so
  // that the preview test can see both removed.
  const attachments = [filename, 'план.txt'].map(
    (filename): EncodedAttachment => ({
      filename,
      contentType: 'Text/Plain; name=x',
      size: 2,
      contentBase64: 'b2s=',
    }),
  );
  const page = createAttachmentOperations({
    load: store.load,
    serializeWrites: async (step) => step(),
    queue: { placeOnServer: (_profile, _account, ref) => ref },
    dialogs: {
      async save(options) {
        asked.push(options);
        // An empty path stands for a cancelled dialog, which reports undefined.
        return path || undefined;
      },
    },
    mail: {
      async readAttachment(_account, { index }) {
        const attachment = attachments[index];
        if (!attachment) throw new UserError('Вложение не найдено', { code: 'NOT_FOUND' });
        return attachment;
      },
      async withLocalAttachment(_account, _ref, consume) {
        // Null means that there is no local copy, and `saveAttachment` then falls back to
        // `readAttachment`.
        return local
          ? { saved: await consume({ filename: 'счёт.pdf', contentType: '', content: local }) }
          : null;
      },
    },
    calendar: { importBuffer: async () => Promise.reject(new Error('Nothing is imported here.')) },
    remoteMail: {
      async readAttachments(_account, _ref, indices) {
        // This runs between the two connection checks of a live read, so a change made here must
        // be caught by the second one.
        await duringRead();
        return indices.flatMap((index) => attachments[index] ?? []);
      },
    },
  });
  return { page, store, asked };
}

test('an attachment replaces an older file completely or not at all', async () => {
  const path = join(folder, 'счёт.pdf');
  await writeFile(path, 'прежний');
  const { page, asked } = openMessage({ path });
  expect(await page.saveAttachment({ ...message, index: 0 })).toBe(true);
  expect(asked).toEqual([{ title: 'Сохранить вложение', defaultName: 'счёт.pdf' }]);
  expect(await readFile(path, 'utf8')).toBe('ok');

  // The content arrives in two chunks, so this also checks that a stream is written whole and in
  // order.
  const stored = openMessage({ path, local: Readable.from([Buffer.from('из '), Buffer.from('архива')]) });
  expect(await stored.page.saveAttachment({ ...message, index: 0 })).toBe(true);
  expect(await readFile(path, 'utf8')).toBe('из архива');

  // Fails after the first chunk, when part of the new content has already been delivered. The
  // older file must survive and no partial file may remain.
  async function* broken() {
    yield Buffer.from('поло');
    throw new Error('Копия повреждена.');
  }
  const archived = openMessage({ path, local: Readable.from(broken()) });
  await expect(archived.page.saveAttachment({ ...message, index: 0 })).rejects.toThrow('Копия повреждена.');
  expect(await readFile(path, 'utf8')).toBe('из архива');
  expect(await savedFiles()).toEqual(['счёт.pdf']);
});

test('a long Russian file name is shortened for the disk and keeps its extension', async () => {
  // The name has 186 characters but takes 355 bytes in UTF-8, more than the 255 bytes that common
  // Linux file systems allow.
  const { page, asked } = openMessage({ filename: `${'Постановление '.repeat(13)}.pdf` });
  await page.saveAttachment({ ...message, index: 0 });
  const { defaultName = '' } = asked[0] ?? {};
  expect(defaultName).toMatch(/^Постановление .*\.pdf$/);
  // Creating the file proves that the disk accepts the suggested name.
  await writeFile(join(folder, defaultName), '');
});

test("a file that can't be written is reported in one sentence without its path", async () => {
  const { page } = openMessage({ path: join(folder, 'нет', 'счёт.pdf') });
  await expect(page.saveAttachment({ ...message, index: 0 })).rejects.toThrow(
    /^Не удалось сохранить файл: папка не найдена\.$/,
  );
  // Here the chosen path is the temporary folder itself, so the final replacement can't succeed.
  const intoFolder = openMessage({ path: folder });
  await expect(intoFolder.page.saveAttachmentsZip({ ...message, indices: [0] })).rejects.toThrow(
    'под этим именем есть папка',
  );
  expect(await savedFiles()).toEqual([]);
});

test('all attachments are saved as one ZIP file, unless the mailbox changes while they are read', async () => {
  const { page, asked } = openMessage();
  expect(await page.saveAttachmentsZip({ ...message, indices: [0, 1] })).toBe(true);
  expect(asked[0]?.defaultName).toBe('Вложения.zip');
  const archive = await readFile(join(folder, 'файл'));
  expect(archive.subarray(0, 4).toString('latin1')).toBe('PK\u0003\u0004');

  // The callback may refer to `changed` because it runs only during the save below, when the
  // constant has its value.
  const changed = openMessage({
    duringRead: () =>
      changed.store.mutate((profile) => {
        // The id stays the same, so the account is still found and only the comparison of its
        // access can notice the change.
        profile.accounts = [{ ...account, email: 'boris@mail.ru' }];
      }),
  });
  await expect(changed.page.saveAttachmentsZip({ ...message, indices: [0, 1] })).rejects.toThrow(
    'Способ входа',
  );
  // The archive of the first save is still there byte for byte, with no second file next to it.
  expect(await readFile(join(folder, 'файл'))).toEqual(archive);
  expect(await savedFiles()).toEqual(['файл']);
});

test('no attachment is read if the save dialog is cancelled or the message is still being moved', async () => {
  const reads: string[] = [];
  const { page } = openMessage({ path: '', duringRead: async () => void reads.push('read') });
  expect(await page.saveAttachmentsZip({ ...message, indices: [0] })).toBe(false);
  await expect(page.saveAttachmentsZip({ ...message, uidValidity: '0', indices: [0] })).rejects.toThrow(
    'Обновите',
  );
  expect(reads).toEqual([]);
});

test('a preview has validated data and a media type without parameters', async () => {
  const { page } = openMessage();
  expect(await page.getAttachmentPreview({ ...message, index: 1 })).toEqual({
    data: 'b2s=',
    contentType: 'text/plain',
  });
  // A space is not allowed in a media type, so the general binary type is returned instead.
  expect(attachmentPreview({ contentBase64: '', contentType: 'a b/c' }).contentType).toBe(
    'application/octet-stream',
  );
  // Node's decoder would skip the line break, so only encoding again and comparing reveals it.
  expect(() => attachmentPreview({ contentBase64: 'b2\ns=' })).toThrow('некорректное вложение');
  // One million bytes become 1,333,336 characters, which are checked in six pieces.
  const long = Buffer.alloc(1_000_000, 'ок').toString('base64');
  expect(attachmentPreview({ contentBase64: long }).data).toBe(long);
  // The padding falls exactly on the end of the first piece. That piece encodes back to itself, so
  // only the check for an early end can refuse the text.
  const endsEarly = `${'A'.repeat(256 * 1024 - 1)}=b2s=`;
  expect(() => attachmentPreview({ contentBase64: endsEarly })).toThrow('некорректное вложение');
  // 20 MiB and 20 MiB plus one byte both encode to 27,962,028 characters. The length of the text
  // can't tell them apart, so the decoded size has to be checked too.
  const large = Buffer.alloc(20 * 1024 * 1024 + 1).toString('base64');
  expect(() => attachmentPreview({ contentBase64: large })).toThrow('20 МиБ');
});
