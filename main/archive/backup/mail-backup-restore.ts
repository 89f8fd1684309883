/*
 * Decrypts a backup frame by frame and saves its messages in a temporary folder, which gets its
 * final name only when the whole file has proved intact. The header is checked before the user is
 * asked for a folder. `readFrame` authenticates a frame before `unpackContent` interprets it, and
 * `RestoredPlaces` chooses the subfolder for the message. Key and decrypted content are
 * overwritten after use, and a failed restore removes its temporary folder.
 */
import { randomUUID } from 'node:crypto';
import { type FileHandle, mkdir, open, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { UserError } from '../../../shared/user-error.ts';
import { moveFolder } from '../../kit/files/held-files.ts';
import { readExactly } from '../../kit/files/read-exactly.ts';
import { cipherInto } from '../../kit/sealing/cipher-into.ts';
import { passphraseKey } from '../../kit/sealing/passphrase-key.ts';
import { requireSpace } from './mail-backup-disk.ts';
import {
  type BackupMetadata,
  damagedBackup,
  FRAME_START_BYTES,
  frameDecipher,
  HEADER_BYTES,
  MAX_BACKUP_BYTES,
  MIN_BACKUP_BYTES,
  readBackupHeader,
  readFrameStart,
  TAG_BYTES,
  unpackContent,
} from './mail-backup-format.ts';

/** Writes a backup's messages as `.eml` files into a new folder; undefined if `chooseFolder` was cancelled. */
export async function restoreBackup(
  path: string,
  passphrase: string,
  chooseFolder: () => Promise<string | undefined>,
  newName: () => string,
  noteTemporary: (path: string) => Promise<void>,
): Promise<{ count: number; directory: string } | undefined> {
  const file = await open(path, 'r');
  let key: Buffer | undefined;
  let temporary: string | undefined;
  try {
    const entry = await file.stat();
    const { size } = entry;
    if (!entry.isFile() || size < MIN_BACKUP_BYTES || size > MAX_BACKUP_BYTES) throw damagedBackup();
    const header = await readExactly(file, 0, HEADER_BYTES, damagedBackup);
    const { salt, count } = readBackupHeader(header);
    const folder = await chooseFolder();
    if (folder === undefined) return undefined;
    // The backup is larger than its messages together, so its size serves as the estimate.
    await requireSpace(folder, size);
    key = await passphraseKey(passphrase, salt);

    const places = new RestoredPlaces();
    let position = HEADER_BYTES;
    for (let index = 0; index < count; index += 1) {
      // `index` is part of the authenticated data, so frames decrypt only in the order in which
      // they were written.
      const { content, end } = await readFrame(file, { key, header, index, position, size });
      position = end;
      try {
        const { metadata, message } = unpackContent(content);
        // Created only after the first frame was decrypted, so a wrong passphrase leaves no folder
        // behind.
        if (!temporary) {
          temporary = join(folder, `.velmora-restore-${randomUUID()}`);
          await noteTemporary(temporary);
        }
        const directory = join(temporary, places.folderOf(metadata));
        // `recursive` also creates the temporary folder itself and accepts a folder that an
        // earlier message has created.
        await mkdir(directory, { recursive: true, mode: 0o700 });
        // The first message with UID 57 becomes `0001-57.eml`. The running number keeps names
        // apart when UIDs repeat.
        const name = `${String(index + 1).padStart(4, '0')}-${metadata.uid}.eml`;
        await writeFile(join(directory, name), message, { flag: 'wx', mode: 0o600, flush: true });
      } finally {
        // `message` is a view into this buffer, so it may be wiped only after the file is written.
        content.fill(0);
      }
    }
    // Bytes after the last frame, or a size that changed during the restore, mean that the file
    // isn't the one that was announced.
    if (position !== size || (await file.stat()).size !== size || !temporary) throw damagedBackup();
    const directory = join(folder, newName());
    await moveFolder(temporary, directory);
    // Tells `finally` that there is nothing left to delete.
    temporary = undefined;
    return { count, directory };
  } finally {
    key?.fill(0);
    await file.close();
    if (temporary) await rm(temporary, { recursive: true, force: true, maxRetries: 5 });
  }
}

type FramePlace = { key: Buffer; header: Buffer; index: number; position: number; size: number };

async function readFrame(
  file: FileHandle,
  { key, header, index, position, size }: FramePlace,
): Promise<{ content: Buffer; end: number }> {
  const { length, nonce } = readFrameStart(
    await readExactly(file, position, FRAME_START_BYTES, damagedBackup),
  );
  const start = position + FRAME_START_BYTES;
  // For the first frame `position` is 28, so its content starts at 44. With a length of 1062 the
  // frame ends at 44 + 1062 + 16 = 1122, where the next one begins.
  const end = start + length + TAG_BYTES;
  // Checked before the read, so that a wrong length doesn't allocate memory for content that the
  // file can't hold.
  if (end > size) throw damagedBackup();
  const sealed = await readExactly(file, start, length + TAG_BYTES, damagedBackup);
  const decipher = frameDecipher(key, { header, index, length, nonce }, sealed.subarray(length));
  const content = Buffer.alloc(length);
  try {
    await cipherInto(content, 0, decipher, sealed.subarray(0, length));
    return { content, end };
  } catch (cause) {
    // The buffer may already hold decrypted bytes that failed authentication. A wrong passphrase
    // and a changed file can't be told apart here, so the message mentions both.
    content.fill(0);
    throw new UserError('Не удалось расшифровать резервную копию писем. Проверьте фразу и файл.', { cause });
  }
}

/** Numbers accounts and folders, because replacing unsafe characters may make two names equal. */
class RestoredPlaces {
  /**
   * Maps an address to its folders, and each folder to the path chosen for it.
   */
  readonly #accounts = new Map<string, Map<string, string>>();

  folderOf({ email, folder }: BackupMetadata): string {
    const folders = this.#accounts.get(email) ?? new Map<string, string>();
    this.#accounts.set(email, folders);
    const known = folders.get(folder);
    if (known) return known;
    // A `Map` keeps insertion order and nothing is deleted, so an account keeps its number for the
    // whole restore.
    const account = [...this.#accounts.keys()].indexOf(email) + 1;
    // Folders `a/b` and `a:b` of one account both become `a_b`, but get different paths through
    // their numbers, such as `1 a_b` and `2 a_b`.
    const path = join(`${account} ${label(email)}`, `${folders.size + 1} ${label(folder)}`);
    folders.set(folder, path);
    return path;
  }
}

/** Returns a name that is valid on every file system. */
function label(text: string): string {
  const safe = text.replace(/[<>:"/\\|?*\u0000-\u001f\u007f]/g, '_').slice(0, 48);
  // Cutting at 48 may split a surrogate pair, whose remaining half is replaced here. Trailing dots
  // and spaces go last, because the cut may expose them and Windows doesn't keep them. A name with
  // nothing left gets the fallback.
  return safe.toWellFormed().replace(/[. ]+$/, '') || 'Письма';
}
