/*
 * Writes drafts with their attachments into one passphrase-protected file and opens such files
 * again. Both directions pass the drafts through filedDrafts, so one set of rules governs what is
 * written and what is accepted. Opening derives the key from the salt in the header, decrypts the
 * manifest and computes from its sizes where each attachment lies. Attachments stay on disk until
 * their read method is called, so an opened file holds a handle and a key that the caller has to
 * release with close.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { open } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { type DraftContent, MAX_ATTACHMENT_BYTES, MAX_ATTACHMENTS } from '../../../shared/compose/draft.ts';
import { MAX_TRANSFER_DRAFTS } from '../../../shared/compose/draft-transfer.ts';
import { isRecord } from '../../../shared/records.ts';
import { matches } from '../../../shared/text.ts';
import { UserError } from '../../../shared/user-error.ts';
import { readExactly } from '../../kit/files/read-exactly.ts';
import { temporaryName } from '../../kit/files/replace-file.ts';
import { saveFile } from '../../kit/files/save-file.ts';
import { passphraseKey } from '../../kit/sealing/passphrase-key.ts';
import { openSealedBytes, SEAL_BYTES, sealBytes, sealTag } from '../../kit/sealing/sealed-bytes.ts';
import { secretBytes } from '../../kit/sealing/secret-bytes.ts';
import { safeFilename } from '../../mail/letter/safe-filename.ts';
import { isAttachmentSize, MAX_STORED_ATTACHMENTS_BYTES, totalSize } from '../drafts/draft-attachments.ts';
import { draftContent } from '../drafts/stored-draft.ts';
import { type LetterFile, readContent } from '../sending/letter-attachments.ts';

/*
 * A draft file consists of a header, a block with the drafts as JSON and a block for each attachment, in the order of
 * the drafts. Header: magic (8 bytes), salt (16), length of the JSON (4). Block: the sealed content.
 */
const MAGIC = Buffer.from('VLDRAFT1');
const SALT_BYTES = 16;
const HEADER_BYTES = MAGIC.length + SALT_BYTES + 4;
const MIN_MANIFEST_BYTES = 2;
const MAX_MANIFEST_BYTES = 2 * 1024 * 1024;

/** A draft in a file. Its account is found by the address. */
type FiledDraft<File = { filename: string; size: number }> = DraftContent & {
  id: string;
  accountEmail: string;
  updatedAt: string;
  attachments: File[];
};

const damagedDraftFile = () => new UserError('Некорректный файл черновиков.');

/**
 * Accepts 1 to 100 characters of any kind but NUL, line breaks included.
 */
export const isDraftId = (value: unknown) => matches(value, /^[^\0]{1,100}$/);

/** Binds an attachment to its position and its file: the tag of the manifest differs between files. */
const attachmentBinding = (manifestBlock: Buffer, index: number): Buffer =>
  Buffer.concat([MAGIC, sealTag(manifestBlock), inFourBytes(index)]);

function inFourBytes(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}

/** Writes the drafts into an encrypted file, which replaces `path` only when it is complete. */
export async function writeDraftArchive(
  path: string,
  passphrase: string,
  drafts: readonly FiledDraft<LetterFile>[],
): Promise<void> {
  // filedDrafts cuts each attachment down to its filename and size, so the other members of a
  // letter file, such as read, stay out of the JSON. If the drafts break a rule it throws here,
  // before anything is saved.
  using content = secretBytes(Buffer.from(JSON.stringify({ version: 1, drafts: filedDrafts(drafts) })));
  // The limit counts UTF-8 bytes, not characters: a Cyrillic letter takes two. openDraftArchive
  // refuses a larger manifest, so such a file must not be written.
  if (content.length > MAX_MANIFEST_BYTES) {
    throw new UserError('Слишком много текста в одном файле. Экспортируйте черновики частями.');
  }
  // A fresh salt gives each file its own key, even when the passphrase is the same.
  const salt = randomBytes(SALT_BYTES);
  using key = await passphraseKey(passphrase, salt);
  const header = Buffer.concat([MAGIC, salt, inFourBytes(content.length)]);
  // The header is the binding of this block. openManifest passes the header it has read, so both
  // sides have to use the same 28 bytes.
  const manifestBlock = await sealBytes(content, key, header);

  // Runs as the stream asks for more, so attachments are read and sealed one after another instead
  // of being loaded together. The index counts across all drafts, as it does in openDraftArchive.
  async function* blocks(): AsyncGenerator<Buffer> {
    yield header;
    yield manifestBlock;
    for (const [index, file] of drafts.flatMap(({ attachments }) => attachments).entries()) {
      using attachment = await readContent(file);
      yield await sealBytes(attachment, key, attachmentBinding(manifestBlock, index));
    }
  }
  // The await keeps the key alive: without it, the function would return and dispose of the key
  // while blocks is still sealing.
  await saveFile(path, Readable.from(blocks()), undefined, temporaryName(path));
}

export type DraftFile = Awaited<ReturnType<typeof openDraftArchive>>;

/** Opens a draft file. The attachments can be read until `close`. */
export async function openDraftArchive(path: string, passphrase: string) {
  const file = await open(path, 'r').catch((cause: unknown) => {
    throw new UserError('Не удалось открыть файл черновиков.', { cause });
  });
  // close fills the key and may run before one is derived, as after a wrong header, so the
  // variable has to hold a buffer from the start.
  let key: Buffer = Buffer.alloc(0);

  const readAt = (position: number, length: number) => readExactly(file, position, length, damagedDraftFile);
  async function close(): Promise<void> {
    key.fill(0);
    await file.close().catch(() => {});
  }

  try {
    const entry = await file.stat();
    if (!entry.isFile()) throw damagedDraftFile();
    const header = await readAt(0, HEADER_BYTES);
    const manifestBytes = header.readUInt32BE(HEADER_BYTES - 4);
    const isKnown = header.subarray(0, MAGIC.length).equals(MAGIC);
    // The length is checked before it sizes the next read: four bytes could otherwise claim almost
    // 4 GiB.
    if (!isKnown || manifestBytes < MIN_MANIFEST_BYTES || manifestBytes > MAX_MANIFEST_BYTES) {
      throw damagedDraftFile();
    }
    const manifestBlock = await readAt(HEADER_BYTES, SEAL_BYTES + manifestBytes);
    // Bytes 8 to 23 of the header, the 16 bytes of the salt.
    key = await passphraseKey(passphrase, header.subarray(MAGIC.length, -4));
    const manifest = await openManifest(key, header, manifestBlock);

    const attachments = manifest.flatMap((draft) => draft.attachments);
    // With attachments of 10 and 20 bytes, the second one starts after the header, the manifest
    // block, 10 bytes and one seal.
    const startOf = (index: number) =>
      HEADER_BYTES + manifestBlock.length + totalSize(attachments.slice(0, index)) + index * SEAL_BYTES;
    // With an index past the last attachment, startOf gives the end of the file, so a missing or
    // extra byte shows before any draft is returned.
    if (startOf(attachments.length) !== entry.size) throw damagedDraftFile();
    const files = attachments.map(
      (attachment, index): LetterFile => ({
        ...attachment,
        id: randomUUID(),
        // Works until close, which clears the key and closes the handle. Any failure gets the same
        // message and keeps its reason as the cause.
        async read() {
          try {
            const block = await readAt(startOf(index), SEAL_BYTES + attachment.size);
            return await openSealedBytes(block, key, attachmentBinding(manifestBlock, index));
          } catch (cause) {
            throw new UserError('Вложение в файле черновиков повреждено.', { cause });
          }
        },
      }),
    );
    const drafts = manifest.map((draft): FiledDraft<LetterFile> => {
      // Each splice takes the next files off the front: drafts with 2 and 1 attachments get files
      // 0 and 1, then file 2. The positions depend on the attachments list, so emptying this one
      // doesn't shift them.
      return { ...draft, attachments: files.splice(0, draft.attachments.length) };
    });
    return { drafts, close };
  } catch (error) {
    // The caller hasn't received close yet, so a failure has to release the handle and the key
    // here.
    await close();
    throw error;
  }
}

async function openManifest(key: Buffer, header: Buffer, block: Buffer): Promise<FiledDraft[]> {
  try {
    using content = await openSealedBytes(block, key, header);
    // JSON that consists of null makes this line throw too, which the catch below covers.
    const { version, drafts } = JSON.parse(content.toString());
    if (version !== 1) throw damagedDraftFile();
    return filedDrafts(drafts);
  } catch (cause) {
    // A wrong passphrase, altered bytes and unacceptable drafts share this message; the cause
    // tells them apart.
    throw new UserError('Не удалось расшифровать черновики. Проверьте фразу и файл.', { cause });
  }
}

/** Returns the checked drafts of a file, without unknown members. */
function filedDrafts(drafts: unknown): FiledDraft[] {
  const isList = Array.isArray(drafts) && drafts.length >= 1 && drafts.length <= MAX_TRANSFER_DRAFTS;
  if (!isList) throw damagedDraftFile();
  const filed = drafts.map(filedDraft);
  const isUnique = new Set(filed.map(({ id }) => id)).size === filed.length;
  const size = totalSize(filed.flatMap(({ attachments }) => attachments));
  if (!isUnique || size > MAX_STORED_ATTACHMENTS_BYTES) throw damagedDraftFile();
  return filed;
}

function filedDraft(value: unknown): FiledDraft {
  // The members not named here go to draftContent, and its result is what is kept of them.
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
    if (typeof filename !== 'string' || filename.length > 200 || !isAttachmentSize(size))
      throw damagedDraftFile();
    return { filename: safeFilename(filename), size };
  });
  // The limit for one draft; filedDrafts adds the limit for the whole file.
  if (totalSize(files) > MAX_ATTACHMENT_BYTES) throw damagedDraftFile();
  return {
    id,
    accountEmail: accountEmail.toLowerCase(),
    updatedAt,
    ...draftContent(content),
    attachments: files,
  };
}
