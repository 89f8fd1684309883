import { randomBytes } from 'node:crypto';
import { open } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { UserError } from '../../../shared/user-error.ts';
import { passphraseKey } from '../../kit/passphrase-key.ts';
import { readExactly } from '../../kit/read-exactly.ts';
import { temporaryName } from '../../kit/replace-file.ts';
import { saveFile } from '../../kit/save-file.ts';
import { openSealedBytes, SEAL_BYTES, sealBytes } from '../../kit/sealed-bytes.ts';
import { type LeavingFile, withContent } from '../sending/letter-attachments.ts';
import {
  attachmentBinding,
  damagedDraftFile,
  draftFileHeader,
  type FiledAttachment,
  type FiledDraft,
  HEADER_BYTES,
  MAX_FILE_BYTES,
  MAX_MANIFEST_BYTES,
  MIN_FILE_BYTES,
  normalizeArchive,
  readDraftFileHeader,
  SALT_BYTES,
} from './draft-file-format.ts';

type LocalDraft = Omit<FiledDraft, 'attachments'> & { attachments: LeavingFile[] };

/** Writes the drafts into one encrypted file, which takes the place of `path` only when it is complete. */
export async function writeDraftArchive(
  path: string,
  passphrase: string,
  drafts: readonly LocalDraft[],
): Promise<void> {
  const manifest = Buffer.from(
    JSON.stringify({ version: 1, drafts: normalizeArchive({ version: 1, drafts }) }),
  );
  let key: Buffer | undefined;
  try {
    if (manifest.length > MAX_MANIFEST_BYTES) {
      throw new UserError('Слишком много текста в одном файле. Экспортируйте черновики частями.');
    }
    const salt = randomBytes(SALT_BYTES);
    key = await passphraseKey(passphrase, salt);
    const header = draftFileHeader(salt, manifest.length);
    const attachments = drafts.flatMap((draft) => draft.attachments);
    const content = Readable.from(blocks(key, header, manifest, attachments));
    await saveFile(path, content, undefined, temporaryName(path));
  } finally {
    key?.fill(0);
    manifest.fill(0);
  }
}

async function* blocks(
  key: Buffer,
  header: Buffer,
  manifest: Buffer,
  attachments: readonly LeavingFile[],
): AsyncGenerator<Buffer> {
  const manifestBlock = await sealBytes(manifest, key, header);
  yield header;
  yield manifestBlock;
  for (const [index, attachment] of attachments.entries()) {
    const binding = attachmentBinding(manifestBlock, index);
    yield await withContent(attachment, (content) => sealBytes(content, key, binding));
  }
}

export type DraftFile = Awaited<ReturnType<typeof openDraftArchive>>;

/** Opens a file of drafts. Its attachments are read when they are asked for, until `close`. */
export async function openDraftArchive(path: string, passphrase: string) {
  const file = await open(path, 'r').catch((cause: unknown) => {
    throw new UserError('Не удалось открыть файл черновиков.', { cause });
  });
  let key: Buffer | undefined;

  async function close(): Promise<void> {
    key?.fill(0);
    key = undefined;
    await file.close().catch(() => {});
  }

  try {
    const entry = await file.stat();
    const { size } = entry;
    if (!entry.isFile() || size < MIN_FILE_BYTES || size > MAX_FILE_BYTES) throw damagedDraftFile();
    const header = await readExactly(file, 0, HEADER_BYTES, damagedDraftFile);
    const { salt, manifestBytes } = readDraftFileHeader(header);
    const manifestEnd = HEADER_BYTES + SEAL_BYTES + manifestBytes;
    if (manifestEnd > size) throw damagedDraftFile();
    const manifestBlock = await readExactly(file, HEADER_BYTES, manifestEnd - HEADER_BYTES, damagedDraftFile);
    key = await passphraseKey(passphrase, salt);
    const drafts = await openManifest(key, header, manifestBlock);

    const places = new Map<FiledAttachment, { index: number; position: number }>();
    let end = manifestEnd;
    for (const attachment of drafts.flatMap(({ attachments }) => attachments)) {
      places.set(attachment, { index: places.size, position: end });
      end += SEAL_BYTES + attachment.size;
    }
    if (end !== size) throw damagedDraftFile();

    return {
      drafts,
      close,
      async readAttachment(attachment: FiledAttachment): Promise<Buffer> {
        const place = places.get(attachment);
        if (!place || !key) throw damagedDraftFile();
        try {
          const length = SEAL_BYTES + attachment.size;
          const block = await readExactly(file, place.position, length, damagedDraftFile);
          return await openSealedBytes(block, key, attachmentBinding(manifestBlock, place.index));
        } catch (cause) {
          throw new UserError('Вложение в файле черновиков повреждено.', { cause });
        }
      },
    };
  } catch (error) {
    await close();
    throw error;
  }
}

async function openManifest(key: Buffer, header: Buffer, block: Buffer): Promise<FiledDraft[]> {
  let manifest: Buffer | undefined;
  try {
    manifest = await openSealedBytes(block, key, header);
    return normalizeArchive(JSON.parse(manifest.toString()));
  } catch (cause) {
    throw new UserError('Не удалось расшифровать черновики. Проверьте фразу и файл.', { cause });
  } finally {
    manifest?.fill(0);
  }
}
