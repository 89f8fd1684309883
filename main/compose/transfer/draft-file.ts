import { randomBytes, randomUUID } from 'node:crypto';
import { open } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { UserError } from '../../../shared/user-error.ts';
import { passphraseKey } from '../../kit/passphrase-key.ts';
import { readExactly } from '../../kit/read-exactly.ts';
import { temporaryName } from '../../kit/replace-file.ts';
import { saveFile } from '../../kit/save-file.ts';
import { openSealedBytes, SEAL_BYTES, sealBytes, sealTag } from '../../kit/sealed-bytes.ts';
import { secretBytes } from '../../kit/secret-bytes.ts';
import { type LetterFile, readContent } from '../sending/letter-attachments.ts';
import { damagedDraftFile, type FiledDraft, normalizeArchive } from './filed-draft.ts';

/*
 * A draft file is a header, one block with the drafts as JSON and one block for each attachment, in the drafts' order.
 * Header: magic (8 bytes), salt (16), length of the JSON (4).
 * Block: the sealed content.
 */
const MAGIC = Buffer.from('VLDRAFT1');
const SALT_BYTES = 16;
const HEADER_BYTES = MAGIC.length + SALT_BYTES + 4;
const MIN_MANIFEST_BYTES = 2;
const MAX_MANIFEST_BYTES = 2 * 1024 * 1024;

const inFourBytes = (number: number): Buffer => {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(number);
  return bytes;
};

/** Keeps an attachment in its place of its file: the tag of the manifest is different in every file. */
const attachmentBinding = (manifestBlock: Buffer, index: number): Buffer =>
  Buffer.concat([MAGIC, sealTag(manifestBlock), inFourBytes(index)]);

/** Writes the drafts into one encrypted file, which takes the place of `path` only when it is complete. */
export async function writeDraftArchive(
  path: string,
  passphrase: string,
  drafts: readonly FiledDraft<LetterFile>[],
): Promise<void> {
  const manifest = { version: 1, drafts: normalizeArchive({ version: 1, drafts }) };
  using content = secretBytes(Buffer.from(JSON.stringify(manifest)));
  if (content.length > MAX_MANIFEST_BYTES) {
    throw new UserError('Слишком много текста в одном файле. Экспортируйте черновики частями.');
  }
  const salt = randomBytes(SALT_BYTES);
  using key = secretBytes(await passphraseKey(passphrase, salt));
  const header = Buffer.concat([MAGIC, salt, inFourBytes(content.length)]);
  const manifestBlock = await sealBytes(content, key, header);

  async function* blocks(): AsyncGenerator<Buffer> {
    yield header;
    yield manifestBlock;
    for (const [index, file] of drafts.flatMap(({ attachments }) => attachments).entries()) {
      using attachment = await readContent(file);
      yield await sealBytes(attachment, key, attachmentBinding(manifestBlock, index));
    }
  }
  await saveFile(path, Readable.from(blocks()), undefined, temporaryName(path));
}

export type DraftFile = Awaited<ReturnType<typeof openDraftArchive>>;

/** Opens a file of drafts. Their attachments can be read until `close`. */
export async function openDraftArchive(path: string, passphrase: string) {
  const file = await open(path, 'r').catch((cause: unknown) => {
    throw new UserError('Не удалось открыть файл черновиков.', { cause });
  });
  let key: Buffer = Buffer.alloc(0);

  const readAt = (position: number, length: number) => readExactly(file, position, length, damagedDraftFile);
  async function close(): Promise<void> {
    key.fill(0);
    await file.close().catch(() => {});
  }

  const reader = (position: number, length: number, binding: Buffer) => async () => {
    try {
      return await openSealedBytes(await readAt(position, length), key, binding);
    } catch (cause) {
      throw new UserError('Вложение в файле черновиков повреждено.', { cause });
    }
  };

  try {
    const entry = await file.stat();
    if (!entry.isFile()) throw damagedDraftFile();
    const header = await readAt(0, HEADER_BYTES);
    const manifestBytes = header.readUInt32BE(HEADER_BYTES - 4);
    const isKnown = header.subarray(0, MAGIC.length).equals(MAGIC);
    if (!isKnown || manifestBytes < MIN_MANIFEST_BYTES || manifestBytes > MAX_MANIFEST_BYTES) {
      throw damagedDraftFile();
    }
    const manifestBlock = await readAt(HEADER_BYTES, SEAL_BYTES + manifestBytes);
    key = await passphraseKey(passphrase, header.subarray(MAGIC.length, -4));
    const manifest = await openManifest(key, header, manifestBlock);

    let position = HEADER_BYTES + manifestBlock.length;
    let index = 0;
    const drafts = manifest.map((draft): FiledDraft<LetterFile> => {
      const attachments = draft.attachments.map((attachment) => {
        const length = SEAL_BYTES + attachment.size;
        const read = reader(position, length, attachmentBinding(manifestBlock, index));
        position += length;
        index += 1;
        return { ...attachment, id: randomUUID(), read };
      });
      return { ...draft, attachments };
    });
    if (position !== entry.size) throw damagedDraftFile();
    return { drafts, close };
  } catch (error) {
    await close();
    throw error;
  }
}

async function openManifest(key: Buffer, header: Buffer, block: Buffer): Promise<FiledDraft[]> {
  try {
    using manifest = secretBytes(await openSealedBytes(block, key, header));
    return normalizeArchive(JSON.parse(manifest.toString()));
  } catch (cause) {
    throw new UserError('Не удалось расшифровать черновики. Проверьте фразу и файл.', { cause });
  }
}
