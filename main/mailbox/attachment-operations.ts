/*
 * Turns a reference to a received attachment into a preview, a saved file, a ZIP file or calendar
 * events. Single saves and calendar imports go through `locate` and the archive view, which may
 * have a local copy. Previews and ZIP files go through `liveReader`, which fixes the account at
 * the start and fails once its connection has changed. Both ways first ask the queue for the
 * message's place on the server. Saving asks for a path before it writes, and marks the file as
 * received only after the write has succeeded.
 */
import type { Readable } from 'node:stream';
import {
  attachmentZipLimits,
  readAttachmentZip,
  validateAttachmentZipIndices,
} from '../../server/src/attachment-zip.ts';
import { diskNames } from '../../server/src/disk-names.ts';
import { isServedByGateway } from '../../shared/accounts/account.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { CalendarImportResult } from '../../shared/calendar/calendar-event.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import type { AttachmentRef } from '../../shared/mail/operations.ts';
import { matches } from '../../shared/text.ts';
import { errorCode, UserError } from '../../shared/user-error.ts';
import { findAccount } from '../accounts/stored-account.ts';
import type { MailArchiveView } from '../archive/view/mail-archive-view.ts';
import type { MailMutationQueue } from '../changes/mail-mutation-queue.ts';
import { saveFile } from '../kit/files/save-file.ts';
import type { MailAccess } from '../mail/access/mail-access.ts';
import { requireCurrentMethodRef } from '../mail/access/method-reference.ts';
import type { QueuedProfileStore } from '../profile/profile-store.ts';
import type { FileDialogs } from '../shell/desktop-shell.ts';
import { attachmentPreview, mediaType } from './attachment-preview.ts';
import { attachmentSender } from './attachment-sender.ts';
import { markReceivedFile } from './mark-received-file.ts';
import { validMessageRef } from './message-reference.ts';

/**
 * This limits the decoded file, but the check is made on the base64 text before decoding.
 */
const MAX_CALENDAR_BYTES = 512 * 1024;

/** Adds the events of a calendar file to the calendar. */
export type CalendarImport = { importBuffer(content: Uint8Array): Promise<CalendarImportResult> };

type Dependencies = Pick<QueuedProfileStore, 'load' | 'serializeWrites'> & {
  /** Uses the local archive if possible. */
  mail: Pick<MailArchiveView, 'readAttachment' | 'withLocalAttachment'>;
  /**
   * Used by `liveReader` alone, which surrounds each call with connection checks.
   */
  remoteMail: Pick<MailAccess, 'readAttachments'>;
  queue: Pick<MailMutationQueue, 'placeOnServer'>;
  dialogs: Pick<FileDialogs, 'save'>;
  calendar: CalendarImport;
};

/** Shows, saves and imports the attachments of received messages. */
export function createAttachmentOperations(dependencies: Dependencies) {
  const { load, serializeWrites, mail, remoteMail, queue, dialogs, calendar } = dependencies;

  async function locate(input: AttachmentRef) {
    const profile = await load();
    const account = findAccount(profile, input.accountId);
    const place = queue.placeOnServer(profile, account, input);
    return { account, ref: { ...place, index: input.index } };
  }

  // Returns false if the user cancels, with nothing written. If writing fails, the error passes to
  // the caller and the file is not marked.
  async function save(filename: string, content: Buffer | Readable): Promise<boolean> {
    const [defaultName = ''] = diskNames([filename]);
    const path = await dialogs.save({ title: 'Сохранить вложение', defaultName });
    if (!path) return false;
    await saveFile(path, content);
    await markReceivedFile(path);
    return true;
  }

  /** Checks the connection before and after every read, because the account's mailbox may change meanwhile. */
  async function liveReader(input: MessageRef) {
    if (!validMessageRef(input)) throw invalidReference();
    const { sender, assertCurrent } = await attachmentSender(load, input.accountId, input);
    // The place is computed once, so all batches of one ZIP file use the same reference.
    const place = queue.placeOnServer(await load(), sender, input);
    return {
      sender,
      assertCurrent,
      async read(indices: number[], options: { attachmentBundle?: true } = {}) {
        // The first check stops a read for an account that changed earlier, for example while the
        // save dialog was open. The second discards attachments that arrived during a change.
        await assertCurrent();
        const ref = { ...place, ...options, exactFolder: true };
        const attachments = await remoteMail.readAttachments(sender, ref, indices);
        await assertCurrent();
        return attachments;
      },
    };
  }

  // Tries the bundled read with large batches first. If that is refused as too long, it starts
  // again with all indices, without the bundle option and with the default batch size.
  async function readZip(reader: Awaited<ReturnType<typeof liveReader>>, indices: number[]): Promise<Buffer> {
    const { maxEntries, providerBatchSize } = attachmentZipLimits;
    try {
      const readAll = (wanted: number[]) => reader.read(wanted, { attachmentBundle: true });
      return await readAttachmentZip(indices, readAll, { batchSize: maxEntries });
    } catch (error) {
      // Older gateways of the sync service reject long lists before opening the mailbox.
      const mayBeTooLong = isServedByGateway(reader.sender) && indices.length > providerBatchSize;
      // A short list or another kind of error would fail again in the same way, so it is passed on
      // without a second attempt.
      if (!mayBeTooLong || errorCode(error) !== 'VALIDATION') throw error;
      return readAttachmentZip(indices, (wanted) => reader.read(wanted));
    }
  }

  return {
    async getAttachmentPreview(input) {
      // Refuses fractions, NaN and negative numbers before the profile is loaded or the server is
      // asked.
      if (!Number.isInteger(input.index) || input.index < 0 || input.index > attachmentZipLimits.maxIndex) {
        throw invalidReference();
      }
      const { read } = await liveReader(input);
      // If the server returns an empty list, `attachment` is undefined and `attachmentPreview`
      // reports it as unusable.
      const [attachment] = await read([input.index]);
      return attachmentPreview(attachment);
    },

    async saveAttachment(input) {
      const { account, ref } = await locate(input);
      // The file is saved inside the callback, while the archive still provides the content.
      const local = await mail.withLocalAttachment(account, ref, ({ filename, content }) =>
        save(filename, content),
      );
      // The result is an object even if the dialog was cancelled. A bare false would look like a
      // missing local copy, and the user would be asked a second time.
      if (local) return local.saved;
      const { filename, contentBase64 } = await mail.readAttachment(account, ref);
      return save(filename, Buffer.from(contentBase64, 'base64'));
    },

    async saveAttachmentsZip(input) {
      const indices = validateAttachmentZipIndices(input.indices);
      if (!matches(input.uidValidity, /^\d{1,20}$/) || input.uidValidity === '0') {
        throw new UserError('Обновите список писем перед скачиванием вложений архивом.');
      }
      // The account is fixed before the dialog opens, so a change made while the user chooses a
      // path is noticed at the first read.
      const reader = await liveReader(input);
      const path = await dialogs.save({
        title: 'Сохранить вложения архивом',
        defaultName: 'Вложения.zip',
        filters: [{ name: 'ZIP-архив', extensions: ['zip'] }],
      });
      // Cancelling ends here, before any attachment is read.
      if (!path) return false;
      const archive = await readZip(reader, indices);
      try {
        // The last check and the replacement form one serialized step. If the check fails,
        // `replace` is not called and an existing file keeps its content.
        await saveFile(path, archive, (replace) =>
          serializeWrites(async () => {
            await reader.assertCurrent();
            await replace();
          }),
        );
      } finally {
        // Clears the attachments from memory whether or not saving worked. `archive` must not be
        // used after this point.
        archive.fill(0);
      }
      await markReceivedFile(path);
      return true;
    },

    async importCalendarAttachment(input) {
      // `locate` doesn't check the sign-in method, so an outdated reference has to be refused
      // here.
      requireCurrentMethodRef(findAccount(await load(), input.accountId), input);
      const { account, ref } = await locate(input);
      const { filename, contentType, contentBase64 } = await mail.readAttachment(account, ref);
      // Either sign is enough: "plan.ICS" passes with any type, and a file with another name
      // passes as "Text/Calendar; method=REQUEST".
      if (!/\.ics$/i.test(filename) && mediaType(contentType) !== 'text/calendar') {
        throw new UserError('Вложение не является файлом iCalendar.');
      }
      // Base64 turns every three bytes into four characters, so the limit is 174,763 × 4 = 699,052
      // characters. A longer text is refused without being decoded.
      if (contentBase64.length > Math.ceil(MAX_CALENDAR_BYTES / 3) * 4) {
        throw new UserError('Файл календаря превышает 512 КБ.');
      }
      return calendar.importBuffer(Buffer.from(contentBase64, 'base64'));
    },
  } satisfies Partial<OperationTable>;
}

function invalidReference(): UserError {
  return new UserError('Некорректная ссылка на вложение.');
}
