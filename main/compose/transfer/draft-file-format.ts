/*
 * Defines the binary layout of an encrypted draft file and checks what such a file claims to
 * contain. draftFileHeader and readDraftFileHeader mirror each other: one writes the fixed 28-byte
 * start, the other takes the salt and the JSON length back out of it. normalizeArchive sends the
 * parsed JSON down through filedDraft and filedAttachment, which build fresh objects from checked
 * members. Sealing, passphrases and file access are left to the callers, and a value that breaks a
 * rule here ends in the damagedDraftFile error.
 */
import { type DraftContent, MAX_ATTACHMENT_BYTES, MAX_ATTACHMENTS } from '../../../shared/compose/draft.ts';
import { MAX_TRANSFER_DRAFTS } from '../../../shared/compose/draft-transfer.ts';
import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { SEAL_BYTES, sealTag } from '../../kit/sealed-bytes.ts';
import { safeFilename } from '../../mail/letter/safe-filename.ts';
import { MAX_STORED_ATTACHMENTS_BYTES } from '../drafts/attachment-rules.ts';
import { draftContent } from '../drafts/stored-draft.ts';

/*
 * A draft file is a header, one block with the drafts as JSON and one block for each attachment, in the drafts' order.
 * Header: magic (8 bytes), salt (16), length of the JSON (4).
 * Block: the sealed content.
 */
const MAGIC = Buffer.from('VLDRAFT1');
export const SALT_BYTES = 16;
/**
 * 8 + 16 + 4 = 28 bytes. The block with the drafts starts right after them.
 */
export const HEADER_BYTES = MAGIC.length + SALT_BYTES + 4;
export const MAX_MANIFEST_BYTES = 2 * 1024 * 1024;
const MIN_MANIFEST_BYTES = 2;
export const MIN_FILE_BYTES = HEADER_BYTES + SEAL_BYTES + MIN_MANIFEST_BYTES;
/**
 * Upper bound for a whole file: the largest attachments and JSON, the header, and one seal for the
 * JSON block plus one for each possible attachment.
 */
export const MAX_FILE_BYTES =
  MAX_STORED_ATTACHMENTS_BYTES +
  MAX_MANIFEST_BYTES +
  HEADER_BYTES +
  SEAL_BYTES * (1 + MAX_ATTACHMENTS * MAX_TRANSFER_DRAFTS);

export const DRAFT_FILE_FILTERS = [
  { name: 'Зашифрованные черновики Velmora', extensions: ['velmora-drafts'] },
];

export type FiledAttachment = { filename: string; size: number };
/** A draft on its way between computers. Its account is found by the address. */
export type FiledDraft = DraftContent & {
  id: string;
  accountEmail: string;
  updatedAt: string;
  attachments: FiledAttachment[];
};

export const damagedDraftFile = () => new UserError('Некорректный файл черновиков.');

export function draftFileHeader(salt: Uint8Array, manifestBytes: number): Buffer {
  const length = Buffer.alloc(4);
  // Big-endian, as readDraftFileHeader expects it. A length of 258 becomes the bytes 00 00 01 02.
  length.writeUInt32BE(manifestBytes);
  return Buffer.concat([MAGIC, salt, length]);
}

export function readDraftFileHeader(header: Buffer): { salt: Buffer; manifestBytes: number } {
  // The length takes the header bytes 24 to 27. A shorter buffer makes this read throw a
  // RangeError before the magic is compared, so callers have to pass the full 28 bytes.
  const manifestBytes = header.readUInt32BE(HEADER_BYTES - 4);
  const isKnown = header.subarray(0, MAGIC.length).equals(MAGIC);
  if (!isKnown || manifestBytes < MIN_MANIFEST_BYTES || manifestBytes > MAX_MANIFEST_BYTES) {
    throw damagedDraftFile();
  }
  // subarray shares memory with the header, so the salt changes if the caller reuses that buffer.
  return { salt: header.subarray(MAGIC.length, MAGIC.length + SALT_BYTES), manifestBytes };
}

/** Keeps an attachment in its place of its file: the tag of the manifest is different in every file. */
export function attachmentBinding(manifestBlock: Buffer, index: number): Buffer {
  const place = Buffer.alloc(4);
  place.writeUInt32BE(index);
  return Buffer.concat([MAGIC, sealTag(manifestBlock), place]);
}

/** The drafts of a file, written or read, with nothing else about them. */
export function normalizeArchive(manifest: unknown): FiledDraft[] {
  // Anything but a record becomes an empty one, whose undefined version the next check refuses.
  const { version, drafts } = isRecord(manifest) ? manifest : {};
  if (version !== 1 || !Array.isArray(drafts) || drafts.length < 1 || drafts.length > MAX_TRANSFER_DRAFTS) {
    throw damagedDraftFile();
  }
  const filed = drafts.map(filedDraft);
  const isUnique = new Set(filed.map(({ id }) => id)).size === filed.length;
  // filedDraft limits the attachments of one draft; this limit covers those of all drafts
  // together.
  const isWithinLimit =
    totalSize(filed.flatMap(({ attachments }) => attachments)) <= MAX_STORED_ATTACHMENTS_BYTES;
  if (!isUnique || !isWithinLimit) throw damagedDraftFile();
  return filed;
}

function filedDraft(value: unknown): FiledDraft {
  if (!isRecord(value)) throw damagedDraftFile();
  const { id, accountEmail, updatedAt, attachments } = value;
  if (
    !isDraftId(id) ||
    !isText(accountEmail, 320) ||
    !/^[^\s@<>]+@[^\s@<>]+$/.test(accountEmail) ||
    !isText(updatedAt, 40) ||
    Number.isNaN(Date.parse(updatedAt)) ||
    !Array.isArray(attachments) ||
    attachments.length > MAX_ATTACHMENTS
  ) {
    throw damagedDraftFile();
  }
  const filed = attachments.map(filedAttachment);
  if (totalSize(filed) > MAX_ATTACHMENT_BYTES) throw damagedDraftFile();
  // The attachments come after the spread, so the checked list wins over a member of that name in
  // the content. Addresses are kept in lower case, which gives later comparisons one fixed form.
  return {
    id,
    accountEmail: accountEmail.toLowerCase(),
    updatedAt,
    ...draftContent(value),
    attachments: filed,
  };
}

function filedAttachment(value: unknown): FiledAttachment {
  const { filename, size } = isRecord(value) ? value : {};
  // An attachment of 0 bytes is valid, and so is one of exactly MAX_ATTACHMENT_BYTES.
  const isSize = Number.isInteger(size) && Number(size) >= 0 && Number(size) <= MAX_ATTACHMENT_BYTES;
  if (!isText(filename, 200) || !isSize) throw damagedDraftFile();
  return { filename: safeFilename(filename), size: Number(size) };
}

export const isDraftId = (value: unknown): value is string =>
  isText(value, 100) && value !== '' && !value.includes('\0');

/**
 * Counts UTF-16 units, so most emoji take two. An empty string passes, which is why isDraftId
 * excludes it separately.
 */
const isText = (value: unknown, maximum: number): value is string =>
  typeof value === 'string' && value.length <= maximum;

const totalSize = (attachments: readonly FiledAttachment[]) =>
  attachments.reduce((total, { size }) => total + size, 0);
