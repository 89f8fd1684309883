/*
 * Defines the byte layout of a mail backup and its encryption, for both export and restore.
 * Functions come in pairs, one that builds a part and one that reads and checks it, so a change to
 * one side needs the same change to the other. Lengths and counts are big-endian. What the readers
 * get from the file is checked against limits before it is used, and a violation ends in
 * `damagedBackup`.
 */
import { type CipherGCM, createCipheriv, createDecipheriv, type DecipherGCM } from 'node:crypto';
import { MAIL_BACKUP_MAX } from '../../../shared/archive/mail-backup.ts';
import { isFolderPath, isUid } from '../../../shared/mail/message.ts';
import { isRecord } from '../../../shared/records.ts';
import { isLine } from '../../../shared/text.ts';
import { UserError } from '../../../shared/user-error.ts';
import { MAX_MESSAGE_BYTES } from '../../mail/access/mail-limits.ts';

/*
 * A backup is a header and one frame for each message.
 * Header: magic (8 bytes), salt (16), number of messages (4).
 * Frame: length of its content (4), nonce (12), encrypted content, tag (16).
 * Content: length of the metadata (2), metadata as JSON, the message as the server delivered it.
 */
const MAGIC = Buffer.from('VLMAIL01');
export const SALT_BYTES = 16;
/**
 * 8 + 16 + 4 = 28 bytes.
 */
export const HEADER_BYTES = MAGIC.length + SALT_BYTES + 4;
export const NONCE_BYTES = 12;
export const TAG_BYTES = 16;
const LENGTH_BYTES = 4;
export const FRAME_START_BYTES = LENGTH_BYTES + NONCE_BYTES;
/**
 * 4 + 12 + 16 = 32 bytes that a frame needs besides its content.
 */
export const FRAME_OVERHEAD_BYTES = FRAME_START_BYTES + TAG_BYTES;
const METADATA_LENGTH_BYTES = 2;
/**
 * Tighter than the two-byte length field, which could announce up to 65535.
 */
const MAX_METADATA_BYTES = 4096;
const MAX_CONTENT_BYTES = METADATA_LENGTH_BYTES + MAX_METADATA_BYTES + MAX_MESSAGE_BYTES;
export const MAX_BACKUP_BYTES = 1024 ** 3;
/**
 * 28 + 32 + 2 + 1 = 63 bytes: one frame whose content is a byte longer than its metadata length.
 */
export const MIN_BACKUP_BYTES = HEADER_BYTES + FRAME_OVERHEAD_BYTES + METADATA_LENGTH_BYTES + 1;
const CIPHER = 'aes-256-gcm';

export type BackupMetadata = { email: string; folder: string; uid: number };

export function damagedBackup(cause?: unknown): UserError {
  return new UserError('Файл резервной копии писем повреждён или имеет неизвестный формат.', { cause });
}

export function backupHeader(salt: Uint8Array, count: number): Buffer {
  return Buffer.concat([MAGIC, salt, uint32(count)]);
}

export function readBackupHeader(header: Buffer): { salt: Buffer; count: number } {
  const count = header.readUInt32BE(HEADER_BYTES - 4);
  const isKnown = header.subarray(0, MAGIC.length).equals(MAGIC);
  if (!isKnown || count < 1 || count > MAIL_BACKUP_MAX) throw damagedBackup();
  // The salt is a view into `header`, not a copy, so the header must not be overwritten while the
  // salt is in use.
  return { salt: header.subarray(MAGIC.length, MAGIC.length + SALT_BYTES), count };
}

export function frameStart(length: number, nonce: Uint8Array): Buffer {
  return Buffer.concat([uint32(length), nonce]);
}

export function readFrameStart(start: Buffer): { length: number; nonce: Buffer } {
  const length = start.readUInt32BE(0);
  // The length isn't authenticated yet at this point. The limit keeps a damaged value from causing
  // a huge read and allocation.
  if (length <= METADATA_LENGTH_BYTES || length > MAX_CONTENT_BYTES) throw damagedBackup();
  return { length, nonce: start.subarray(LENGTH_BYTES) };
}

/** Ties a frame to its file, position and length, so that a moved, dropped or foreign frame is detected. */
function frameBinding(header: Buffer, index: number, length: number): Buffer {
  return Buffer.concat([header, uint32(index), uint32(length)]);
}

type Frame = { header: Buffer; index: number; length: number; nonce: Uint8Array };

export function frameCipher(key: Buffer, { header, index, length, nonce }: Frame): CipherGCM {
  const cipher = createCipheriv(CIPHER, key, nonce, { authTagLength: TAG_BYTES });
  // Has to be set before any content is encrypted. The bound data isn't stored in the frame: the
  // reader rebuilds it from the header, its own frame counter and the length.
  cipher.setAAD(frameBinding(header, index, length));
  return cipher;
}

export function frameDecipher(
  key: Buffer,
  { header, index, length, nonce }: Frame,
  tag: Buffer,
): DecipherGCM {
  const decipher = createDecipheriv(CIPHER, key, nonce, { authTagLength: TAG_BYTES });
  decipher.setAAD(frameBinding(header, index, length));
  // The tag is verified only by `final()`. Until that succeeds, decrypted bytes must not be used.
  decipher.setAuthTag(tag);
  return decipher;
}

/** Returns the start of a frame's content, which precedes the message. */
export function packMetadata({ email, folder, uid }: BackupMetadata): Buffer {
  // Copies just these three fields, so that further properties of the argument don't get into the
  // file.
  const metadata = Buffer.from(JSON.stringify({ email, folder, uid }));
  // Counts UTF-8 bytes, not characters: a Cyrillic folder name takes two bytes per letter.
  if (metadata.length > MAX_METADATA_BYTES) throw damagedBackup();
  const length = Buffer.alloc(METADATA_LENGTH_BYTES);
  length.writeUInt16BE(metadata.length);
  return Buffer.concat([length, metadata]);
}

export function unpackContent(content: Buffer): { metadata: BackupMetadata; message: Buffer } {
  // A stored length of 60 gives an `end` of 62: the metadata is in bytes 2 to 61 and the message
  // starts at 62. If `end` lies past the content, `message` is empty and the backup is rejected
  // below.
  const end = METADATA_LENGTH_BYTES + content.readUInt16BE(0);
  const message = content.subarray(end);
  const isSized = end <= METADATA_LENGTH_BYTES + MAX_METADATA_BYTES && message.length <= MAX_MESSAGE_BYTES;
  if (!isSized || message.length === 0) throw damagedBackup();
  // `message` shares its memory with `content`, so it has to be used before the caller wipes that
  // buffer.
  return { metadata: readMetadata(content.subarray(METADATA_LENGTH_BYTES, end)), message };
}

function readMetadata(json: Buffer): BackupMetadata {
  let value: unknown;
  try {
    value = JSON.parse(json.toString());
  } catch (error) {
    throw damagedBackup(error);
  }
  // Valid JSON that isn't an object leaves all three fields undefined, and the checks below reject
  // it.
  const { email, folder, uid } = isRecord(value) ? value : {};
  if (!isAddress(email) || !isFolderPath(folder) || !isUid(uid)) throw damagedBackup();
  return { email, folder, uid };
}

/**
 * Export applies the same check as restore, so it doesn't write an address that a restore would
 * refuse.
 */
export const isAddress = (value: unknown): value is string => isLine(value, 320) && value !== '';

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  // Throws a `RangeError` for values outside 0 to 4294967295. 3 becomes the bytes 0, 0, 0, 3.
  bytes.writeUInt32BE(value);
  return bytes;
}
