/*
 * Checks the contents of a draft file and rebuilds them from the fields it knows, so nothing else
 * in the file gets through. normalizeArchive() checks the outer record and the limits that span
 * all drafts, and filedDraft() checks one draft with its attachments. The first thing that doesn't
 * fit rejects the whole file with the same error, so a caller gets every draft or none.
 */
import { type DraftContent, MAX_ATTACHMENT_BYTES, MAX_ATTACHMENTS } from '../../../shared/compose/draft.ts';
import { MAX_TRANSFER_DRAFTS } from '../../../shared/compose/draft-transfer.ts';
import { isRecord } from '../../../shared/records.ts';
import { matches } from '../../../shared/text.ts';
import { UserError } from '../../../shared/user-error.ts';
import { safeFilename } from '../../mail/letter/safe-filename.ts';
import { isAttachmentSize, MAX_STORED_ATTACHMENTS_BYTES, totalSize } from '../drafts/attachment-rules.ts';
import { draftContent } from '../drafts/stored-draft.ts';

/** A draft on its way between computers. Its account is found by the address. */
export type FiledDraft<File = { filename: string; size: number }> = DraftContent & {
  id: string;
  accountEmail: string;
  updatedAt: string;
  attachments: File[];
};

export const damagedDraftFile = () => new UserError('Некорректный файл черновиков.');

/**
 * NUL is the only character refused, so line breaks and spaces may occur in an id.
 */
export const isDraftId = (value: unknown) => matches(value, /^[^\0]{1,100}$/);

/** The drafts of a file, written or read, with nothing else about them. */
export function normalizeArchive(manifest: unknown): FiledDraft[] {
  const { version, drafts } = isRecord(manifest) ? manifest : {};
  if (version !== 1 || !Array.isArray(drafts) || drafts.length < 1 || drafts.length > MAX_TRANSFER_DRAFTS) {
    throw damagedDraftFile();
  }
  const filed = drafts.map(filedDraft);
  // A repeated id makes the set smaller than the list: ids a, b, a give 2 against 3, and the file
  // is refused.
  const isUnique = new Set(filed.map(({ id }) => id)).size === filed.length;
  const size = totalSize(filed.flatMap(({ attachments }) => attachments));
  if (!isUnique || size > MAX_STORED_ATTACHMENTS_BYTES) throw damagedDraftFile();
  return filed;
}

function filedDraft(value: unknown): FiledDraft {
  // The rest pattern keeps these four fields out of what draftContent() receives.
  const { id, accountEmail, updatedAt, attachments, ...content } = isRecord(value) ? value : {};
  const isKnown =
    isDraftId(id) &&
    matches(accountEmail, /^(?=.{3,320}$)[^\s@<>]+@[^\s@<>]+$/) &&
    matches(updatedAt, /^.{1,40}$/) &&
    !Number.isNaN(Date.parse(updatedAt)) &&
    Array.isArray(attachments) &&
    attachments.length <= MAX_ATTACHMENTS;
  if (!isKnown) throw damagedDraftFile();
  const files = attachments.map((attachment: unknown) => {
    const { filename, size } = isRecord(attachment) ? attachment : {};
    // The length limit applies to the name as filed, before safeFilename() changes it.
    if (typeof filename !== 'string' || filename.length > 200 || !isAttachmentSize(size))
      throw damagedDraftFile();
    return { filename: safeFilename(filename), size };
  });
  if (totalSize(files) > MAX_ATTACHMENT_BYTES) throw damagedDraftFile();
  return {
    id,
    accountEmail: accountEmail.toLowerCase(),
    updatedAt,
    ...draftContent(content),
    attachments: files,
  };
}
