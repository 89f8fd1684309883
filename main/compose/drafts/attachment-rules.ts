import {
  type DraftAttachmentRef,
  MAX_ATTACHMENT_BYTES,
  MAX_ATTACHMENTS,
} from '../../../shared/compose/draft.ts';
import { isRecord } from '../../../shared/records.ts';
import { matches } from '../../../shared/text.ts';
import { UserError } from '../../../shared/user-error.ts';
import { safeFilename } from '../../mail/letter/safe-filename.ts';

/** The attachments of all local drafts together. */
export const MAX_STORED_ATTACHMENTS_BYTES = 200 * 1024 * 1024;

export function isAttachmentId(value: unknown): value is string {
  return matches(value, /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
}

export const isAttachmentSize = (size: unknown): size is number =>
  Number.isInteger(size) && Number(size) >= 0 && Number(size) <= MAX_ATTACHMENT_BYTES;

/** The attachments that a draft can really open. */
export function storedAttachments(draft: unknown): DraftAttachmentRef[] {
  const list = isRecord(draft) && Array.isArray(draft.attachments) ? draft.attachments : [];
  return list
    .filter((entry) => isRecord(entry) && isAttachmentId(entry.id) && isAttachmentSize(entry.size))
    .map(attachmentReference);
}

/** What a draft keeps of an attachment. */
export function attachmentReference({ id, filename, size, isLost }: DraftAttachmentRef): DraftAttachmentRef {
  return { id, filename: safeFilename(filename), size, ...(isLost === true && { isLost }) };
}

/** Among several files the user must know which one to attach again. */
export function unreadableFile(filename: string, cause?: unknown): UserError {
  const message = 'Не удалось открыть вложение черновика. Удалите его из письма и прикрепите заново.';
  return new UserError(`${message} Файл: ${filename}`, { cause });
}

/** The attachments that the page names for a letter; none when it names none. */
export function readAttachmentIds(value: unknown): string[] {
  if (value === undefined) return [];
  const isList = Array.isArray(value) && value.length <= MAX_ATTACHMENTS;
  if (!isList || !value.every((id) => typeof id === 'string') || new Set(value).size !== value.length) {
    throw new UserError('Некорректные вложения. Можно добавить не более 20 файлов.');
  }
  return value;
}

type Sized = readonly { size: number }[];
export const totalSize = (attachments: Sized) => attachments.reduce((total, { size }) => total + size, 0);

export function assertAttachmentSize(attachments: Sized): void {
  if (totalSize(attachments) > MAX_ATTACHMENT_BYTES) {
    throw new UserError('Общий размер вложений превышает 20 МБ.');
  }
}

/** Of all drafts of this computer together. */
export function assertStoreBudget(drafts: readonly { attachments?: Sized }[], message: string): void {
  const attachments = drafts.flatMap((draft) => draft.attachments ?? []);
  if (totalSize(attachments) > MAX_STORED_ATTACHMENTS_BYTES) throw new UserError(message);
}
