/*
 * Streams the selected messages into an encrypted backup, one frame per message, without holding a
 * whole message in memory itself. The header with the message count is written first, so the
 * number of frames has to match it at the end. Everything goes into a temporary file beside the
 * target, which is synced, closed and only then moved over it. `BackupFile` keeps the frame index
 * and the byte total that the encryption and the limits depend on.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { type FileHandle, open } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { MessageRef } from '../../../shared/mail/message.ts';
import { UserError } from '../../../shared/user-error.ts';
import { moveOver, removeFile } from '../../kit/files/held-files.ts';
import { passphraseKey } from '../../kit/sealing/passphrase-key.ts';
import { MAX_MESSAGE_BYTES } from '../../mail/access/mail-limits.ts';
import type { MailArchiveView } from '../view/mail-archive-view.ts';
import { requireSpace } from './mail-backup-disk.ts';
import {
  type BackupMetadata,
  backupHeader,
  damagedBackup,
  FRAME_OVERHEAD_BYTES,
  frameCipher,
  frameStart,
  isAddress,
  MAX_BACKUP_BYTES,
  NONCE_BYTES,
  packMetadata,
  readBackupHeader,
  SALT_BYTES,
} from './mail-backup-format.ts';

export type BackupSources = {
  mail: Pick<MailArchiveView, 'withRawMessages'>;
  account: (id: string) => Promise<MailAccount>;
};

/** Writes the selected messages into one encrypted file. `path` is replaced only when the file is complete. */
export async function exportBackup(
  { mail, account }: BackupSources,
  groups: readonly MessageRef[][],
  path: string,
  passphrase: string,
  noteTemporary: (path: string) => Promise<void>,
): Promise<{ count: number; bytes: number }> {
  const count = groups.reduce((total, group) => total + group.length, 0);
  const header = backupHeader(randomBytes(SALT_BYTES), count);
  // Reading the salt back also checks the count, so an empty or too large selection fails before a
  // file is created.
  const key = await passphraseKey(passphrase, readBackupHeader(header).salt);
  // In the target's own folder, so that the final move stays on one file system.
  const temporary = join(dirname(path), `.velmora-${randomUUID()}.tmp`);
  // Noted before the file exists, so that the caller knows its path even if the program is killed
  // while writing.
  await noteTemporary(temporary);
  try {
    // `wx` refuses an existing file, and the mode lets only the owner read it.
    const file = await open(temporary, 'wx', 0o600);
    try {
      const backup = new BackupFile(file, dirname(path), header, key, count);
      await backup.write(header);
      for (const refs of groups) {
        // A group has to belong to one account, because the owner is taken from its first message.
        const owner = await account(refs[0]?.accountId ?? '');
        const { email } = owner;
        if (!isAddress(email)) throw new UserError('Некорректный адрес почтового аккаунта.');
        await mail.withRawMessages(owner, refs, (source, size, { folder, uid }) =>
          backup.add({ email, folder, uid }, source, size),
        );
      }
      // The header already promises `count` frames. With fewer, a restore would run past the end
      // of the file and fail.
      if (backup.frames < count) {
        throw new UserError('Часть писем больше недоступна. Обновите список и повторите экспорт.');
      }
      // The content has to reach the disk before the file takes the target's name. Otherwise a
      // power failure could leave an incomplete backup in place of the old one.
      await file.sync();
      const { bytes } = backup;
      // Closed before the move, because Windows may refuse to rename an open file. The second
      // close in `finally` then does nothing.
      await file.close();
      await moveOver(temporary, path);
      return { count, bytes };
    } finally {
      await file.close();
    }
  } finally {
    key.fill(0);
    await removeFile(temporary);
  }
}

class BackupFile {
  /**
   * Number of complete frames, which is also the index of the next one.
   */
  frames = 0;
  /**
   * Bytes written so far, including the header.
   */
  bytes = 0;
  readonly #file: FileHandle;
  readonly #folder: string;
  readonly #header: Buffer;
  readonly #key: Buffer;
  readonly #count: number;

  constructor(file: FileHandle, folder: string, header: Buffer, key: Buffer, count: number) {
    this.#file = file;
    this.#folder = folder;
    this.#header = header;
    this.#key = key;
    this.#count = count;
  }

  async write(content: Uint8Array): Promise<void> {
    // One call may write only part of the content, so the loop goes on from `start`. No progress
    // at all is an error, or the loop would never end.
    for (let start = 0; start < content.length; ) {
      const { bytesWritten } = await this.#file.write(content, start);
      if (bytesWritten === 0) throw new UserError('Не удалось записать резервную копию писем.');
      start += bytesWritten;
    }
    this.bytes += content.length;
  }

  async add(metadata: BackupMetadata, source: Readable, size: number): Promise<void> {
    if (!Number.isInteger(size) || size < 1 || size > MAX_MESSAGE_BYTES) {
      throw new UserError('Почтовый сервер или архив не вернул письмо размером до 30 МБ.');
    }
    const beginning = packMetadata(metadata);
    try {
      if (this.frames === this.#count) throw damagedBackup();
      const length = beginning.length + size;
      // With 62 bytes of packed metadata and a message of 1000, `length` is 1062 and the frame
      // takes 32 more, 1094 in all.
      const frameBytes = FRAME_OVERHEAD_BYTES + length;
      // Checked before writing, because `restoreBackup` rejects a larger file.
      if (this.bytes + frameBytes > MAX_BACKUP_BYTES) {
        throw new UserError('Копия превышает 1 ГБ. Выберите меньше писем.');
      }
      await requireSpace(this.#folder, frameBytes);
      // GCM must never use a nonce twice with the same key, so each frame gets a new one.
      const nonce = randomBytes(NONCE_BYTES);
      const frame = { header: this.#header, index: this.frames, length, nonce };
      const cipher = frameCipher(this.#key, frame);
      // The order is fixed by the format: start, encrypted content, tag. GCM doesn't change the
      // length, so the announced `length` is also that of the encrypted content.
      await this.write(frameStart(length, nonce));
      await this.write(cipher.update(beginning));
      for await (const piece of exactly(source, size)) await this.write(cipher.update(piece));
      await this.write(Buffer.concat([cipher.final(), cipher.getAuthTag()]));
      // Counted only after the tag is written, so a frame that failed halfway doesn't count.
      this.frames += 1;
    } finally {
      beginning.fill(0);
    }
  }
}

/** Fails if the source has more or fewer bytes than announced. */
async function* exactly(source: Readable, size: number): AsyncGenerator<Buffer> {
  let received = 0;
  for await (const piece of source as AsyncIterable<Buffer>) {
    received += piece.length;
    // A piece that goes past the size is not passed on. With a size of 10 and two pieces of 6, the
    // first is yielded, and the second makes 12 and leads to the error below.
    if (received > size) break;
    yield piece;
  }
  if (received !== size) {
    throw new UserError('Не удалось получить полное содержимое письма. Повторите экспорт.');
  }
}
