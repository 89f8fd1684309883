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

/** The attachments that a draft can really open. */
export function storedAttachments(draft: unknown): DraftAttachmentRef[] {
  const list = isRecord(draft) && Array.isArray(draft.attachments) ? draft.attachments : [];
  return list.flatMap((entry: unknown) => {
    const { id, filename, size, isLost } = isRecord(entry) ? entry : {};
    if (!isAttachmentId(id)) return [];
    if (typeof size !== 'number' || !Number.isInteger(size) || size < 0 || size > MAX_ATTACHMENT_BYTES) {
      return [];
    }
    return [{ id, filename: safeFilename(filename), size, ...(isLost === true && { isLost }) }];
  });
}

export const UNREADABLE_FILE =
  'Не удалось открыть вложение черновика. Удалите его из письма и прикрепите заново.';

/** Among several files the user must know which one to attach again. */
export const unreadableFile = (filename: string, cause?: unknown) =>
  new UserError(`${UNREADABLE_FILE} Файл: ${filename}`, { cause });

/** What a draft keeps of an attachment. */
export function attachmentReference({ id, filename, size, isLost }: DraftAttachmentRef): DraftAttachmentRef {
  return { id, filename, size, ...(isLost && { isLost }) };
}

export function referencedIds(drafts: readonly unknown[]): Set<string> {
  return new Set(drafts.flatMap((draft) => storedAttachments(draft).map(({ id }) => id)));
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

export function assertAttachmentSize(
  attachments: readonly { size: number }[],
  limit = MAX_ATTACHMENT_BYTES,
  message = 'Общий размер вложений превышает 20 МБ.',
): void {
  if (attachments.reduce((total, { size }) => total + size, 0) > limit) throw new UserError(message);
}

/** What one letter may carry. */
export function assertLetterAttachments(attachments: readonly { size: number }[]): void {
  if (attachments.length > MAX_ATTACHMENTS) throw new UserError('Можно добавить не более 20 вложений.');
  assertAttachmentSize(attachments);
}
