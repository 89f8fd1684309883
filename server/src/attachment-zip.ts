/*
 * Builds a ZIP archive in memory from mail attachments. A list of indices is checked first, then
 * read batch by batch; each answer is decoded against the bytes still left of a common limit, and
 * the collected files are packed in the order of the list. Packing computes every size beforehand,
 * so that one buffer can be filled from two places at once: the files from its start and the
 * directory from behind them. Any failed check throws a `UserError`, so the caller gets a complete
 * archive or none.
 */
import { crc32 } from 'node:zlib';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import { diskNames, MAX_NAME_BYTES } from './disk-names.ts';

const MAX_INDEX = 1000;
/**
 * Indices start at 0 and may not repeat, so 0 to 1000 gives at most 1001 entries.
 */
const MAX_ENTRIES = MAX_INDEX + 1;
const MAX_BYTES = 20 * 1024 * 1024;
/**
 * Base64 turns every 3 bytes, or the rest of them, into 4 characters.
 */
const MAX_BASE64_LENGTH = Math.ceil(MAX_BYTES / 3) * 4;
const MAX_FILENAME_LENGTH = 4096;

/**
 * The fixed bytes of each record, including its 4-byte signature. Names and contents come on top.
 */
const LOCAL_HEADER = 30;
const CENTRAL_HEADER = 46;
const END_RECORD = 22;

/** 2.0, the oldest that every reader knows. */
const VERSION = 20;
const UTF8_NAME = 0x0800;
/** Some versions of `unzip` spoil names of archives made elsewhere, although these are marked as UTF-8. */
const MADE_ON_UNIX = 0x0300;
/** The mode 0644 of an ordinary file, which such an archive has to tell. */
const READABLE_FILE = 0x81a40000;
/**
 * Year 0 counts from 1980 in the upper bits, then month 1 (0x20) and day 1. A fixed date makes
 * equal attachments give equal archives.
 */
const FIRST_OF_JANUARY_1980 = 0x0021;

/**
 * A name is stored twice, before its file and in the directory. The archive limit therefore holds
 * only while `diskNames` keeps names within `MAX_NAME_BYTES`.
 */
export const attachmentZipLimits = Object.freeze({
  maxIndex: MAX_INDEX,
  maxEntries: MAX_ENTRIES,
  maxAttachmentBytes: MAX_BYTES,
  maxArchiveBytes:
    MAX_BYTES + MAX_ENTRIES * (LOCAL_HEADER + CENTRAL_HEADER + 2 * MAX_NAME_BYTES) + END_RECORD,
  providerBatchSize: 20,
});

type ArchiveEntry = { filename: string; bytes: Uint8Array };
/** Answers one item per index, in their order. */
type ReadBatch = (indices: number[], signal?: AbortSignal) => Promise<unknown>;

/** The numbers of the wanted attachments, when they can make an archive. */
export function validateAttachmentZipIndices(indices: unknown): number[] {
  const areValid =
    Array.isArray(indices) &&
    indices.length >= 1 &&
    indices.length <= MAX_ENTRIES &&
    new Set(indices).size === indices.length &&
    indices.every((index) => Number.isInteger(index) && index >= 0 && index <= MAX_INDEX);
  // A copy, so that a caller who changes the list during the reading does not change what is read.
  return areValid ? [...indices] : invalid();
}

/** Reads attachments in batches and packs them. What the reader answers is checked: a gap would lose a file silently. */
export async function readAttachmentZip(
  wanted: unknown,
  readBatch: ReadBatch,
  {
    signal,
    batchSize = attachmentZipLimits.providerBatchSize,
  }: { signal?: AbortSignal; batchSize?: number } = {},
): Promise<Buffer> {
  signal?.throwIfAborted();
  // A batch size of 0 would keep the loop below at the same place for ever.
  if (!Number.isInteger(batchSize) || batchSize < 1 || batchSize > MAX_ENTRIES) invalid();
  const indices = validateAttachmentZipIndices(wanted);
  const entries: ArchiveEntry[] = [];
  // Shared by all batches: each decoded attachment lowers it, so the limit applies to the sum.
  let available = MAX_BYTES;
  for (let start = 0; start < indices.length; start += batchSize) {
    signal?.throwIfAborted();
    const batch = indices.slice(start, start + batchSize);
    // The reader gets its own copy, because its answer is compared with `batch` afterwards.
    const answer = await readBatch([...batch], signal);
    // The reader may have finished in spite of an abort.
    signal?.throwIfAborted();
    if (!Array.isArray(answer) || answer.length !== batch.length) incomplete();
    for (const [position, index] of batch.entries()) {
      const entry = decodeAttachment(answer[position], index, available);
      available -= entry.bytes.length;
      entries.push(entry);
    }
  }
  return createAttachmentZip(entries, signal && { signal });
}

function decodeAttachment(item: unknown, index: number, available: number): ArchiveEntry {
  // An item without an index counts as the one asked for at its position; a different index is
  // refused.
  const { filename, contentBase64, size, index: answered = index } = isRecord(item) ? item : incomplete();
  if (!isFilename(filename) || typeof contentBase64 !== 'string' || answered !== index) return incomplete();
  if (contentBase64.length % 4 !== 0) incomplete();
  const padding = contentBase64.endsWith('==') ? 2 : contentBase64.endsWith('=') ? 1 : 0;
  // The decoded length follows from the text alone: `YQ==` gives 4 / 4 * 3 - 2 = 1 byte. Too large
  // an attachment is thus refused before memory is taken for it.
  const length = (contentBase64.length / 4) * 3 - padding;
  if (contentBase64.length > MAX_BASE64_LENGTH || length > available) tooLarge();
  const bytes = Buffer.from(contentBase64, 'base64');
  // The decoder skips what it does not know: only the way back shows that nothing was lost.
  const isWhole = bytes.length === length && bytes.toString('base64') === contentBase64;
  return isWhole && (size === undefined || size === length) ? { filename, bytes } : incomplete();
}

/** Packs files without compressing them: most attachments are compressed already. */
export async function createAttachmentZip(
  entries: readonly ArchiveEntry[],
  { signal }: { signal?: AbortSignal } = {},
): Promise<Buffer> {
  signal?.throwIfAborted();
  const areValid =
    Array.isArray(entries) &&
    entries.length >= 1 &&
    entries.length <= MAX_ENTRIES &&
    entries.every(
      (entry) => isRecord(entry) && isFilename(entry.filename) && entry.bytes instanceof Uint8Array,
    );
  if (!areValid) invalid();
  // Direct callers have not passed the limit in `readAttachmentZip`, so the sum is checked here
  // too, after the entries are known to have bytes.
  if (entries.reduce((total, { bytes }) => total + bytes.length, 0) > MAX_BYTES) tooLarge();

  // Names become bytes before anything is measured, since a Russian letter takes two and all
  // offsets count bytes.
  const names = diskNames(entries.map(({ filename }) => filename)).map((name) => Buffer.from(name));
  const files = entries.map(({ bytes }, index) => ({ bytes, name: names[index] ?? Buffer.alloc(0) }));
  // The directory starts behind the last file. One file of 3 bytes named `a.txt` gives an offset
  // of 30 + 5 + 3 = 38, a directory of 46 + 5 = 51 and an archive of 38 + 51 + 22 = 111 bytes.
  const centralOffset = files.reduce(
    (size, { name, bytes }) => size + LOCAL_HEADER + name.length + bytes.length,
    0,
  );
  const centralSize = files.reduce((size, { name }) => size + CENTRAL_HEADER + name.length, 0);
  // The zeros matter: fields not written below, such as the lengths of extra data and comments,
  // have to be 0.
  const archive = Buffer.alloc(centralOffset + centralSize + END_RECORD);

  let local = 0;
  let central = centralOffset;
  for (const file of files) {
    signal?.throwIfAborted();
    // The directory entry points back to this place, so it is kept before `local` moves on.
    const offset = local;
    const header = fileHeader(file.name, file.bytes);
    archive.writeUInt32LE(0x04034b50, local);
    header.copy(archive, local + 4);
    archive.set(file.name, local + LOCAL_HEADER);
    archive.set(file.bytes, local + LOCAL_HEADER + file.name.length);
    local += LOCAL_HEADER + file.name.length + file.bytes.length;

    archive.writeUInt32LE(0x02014b50, central);
    archive.writeUInt16LE(MADE_ON_UNIX | VERSION, central + 4);
    // Two bytes later than in the local record, because the directory entry first tells which
    // system made the archive.
    header.copy(archive, central + 6);
    archive.writeUInt32LE(READABLE_FILE, central + 38);
    archive.writeUInt32LE(offset, central + 42);
    archive.set(file.name, central + CENTRAL_HEADER);
    central += CENTRAL_HEADER + file.name.length;
  }

  // After the loop `central` stands at the end of the directory, exactly 22 bytes before the end
  // of the buffer.
  archive.writeUInt32LE(0x06054b50, central);
  // The count is stored for this disk and for the whole archive, which are the same here. At most
  // 1001 entries fit into 16 bits.
  archive.writeUInt16LE(files.length, central + 8);
  archive.writeUInt16LE(files.length, central + 10);
  archive.writeUInt32LE(centralSize, central + 12);
  archive.writeUInt32LE(centralOffset, central + 16);
  return archive;
}

/** The 26 bytes that the record before a file and the one in the directory have in common. */
function fileHeader(name: Buffer, bytes: Uint8Array): Buffer {
  // Bytes 4 to 7 stay 0: method 0 means stored without compression, and the time is midnight.
  const header = Buffer.alloc(26);
  header.writeUInt16LE(VERSION, 0);
  header.writeUInt16LE(UTF8_NAME, 2);
  header.writeUInt16LE(FIRST_OF_JANUARY_1980, 8);
  header.writeUInt32LE(crc32(bytes), 10);
  // The packed and the unpacked size are equal, because nothing is compressed.
  header.writeUInt32LE(bytes.length, 14);
  header.writeUInt32LE(bytes.length, 18);
  header.writeUInt16LE(name.length, 22);
  return header;
}

function isFilename(value: unknown): value is string {
  // An empty name passes, since `diskNames` replaces it.
  return typeof value === 'string' && value.length <= MAX_FILENAME_LENGTH;
}

function invalid(): never {
  throw new UserError('Некорректный список вложений для архива.', { code: 'ATTACHMENT_ZIP_INVALID' });
}

function tooLarge(): never {
  throw new UserError('Вложения превышают общий лимит архива 20 МиБ.', { code: 'ATTACHMENT_ZIP_TOO_LARGE' });
}

function incomplete(): never {
  throw new UserError('Почтовый сервер не вернул все вложения. Архив не создан.', {
    code: 'ATTACHMENT_ZIP_INCOMPLETE',
  });
}
