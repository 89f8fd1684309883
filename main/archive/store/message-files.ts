import { type FileHandle, link, mkdir, open, readFile, stat, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorCode } from '../../../shared/user-error.ts';
import { moveOver } from '../../kit/files/held-files.ts';
import { readExactly } from '../../kit/files/read-exactly.ts';
import { archiveCorrupt } from './archive-error.ts';
import { type ArchiveKeys, fileKey } from './archive-keys.ts';
import {
  encryptedBlobBytes,
  FRAME_BYTES,
  frameCount,
  openFrame,
  sealFrame,
  TAG_BYTES,
} from './message-frames.ts';
import type { StoredLetter } from './stored-letter.ts';

const INCOMPLETE = 'Файл письма в архиве неполный.';

/** Callbacks around each frame of a file being written. */
type FrameGuard = {
  /** Runs before each frame. An error stops the writing. */
  before(bytes: number): Promise<void>;
  written(bytes: number): void;
};

/** `.tmp` while the file is being written, `.enc` when it is complete. */
type FileEnding = '.tmp' | '.enc';

export function messageFilePath(directory: string, blob: string, ending: FileEnding): string {
  if (!/^[a-f0-9-]{36}$/.test(blob)) throw archiveCorrupt('Некорректный файл архива.');
  return join(directory, blob.slice(0, 2), blob + ending);
}

/**
 * Gives a message's file a further, temporary name, so that its contents are stored once. Returns false if that isn't
 * possible: the file is gone, or the file system can't do it or allows no more names.
 */
export async function shareFile(directory: string, from: string, to: string): Promise<boolean> {
  const [file, name] = [messageFilePath(directory, from, '.enc'), messageFilePath(directory, to, '.tmp')];
  try {
    await mkdir(dirname(name), { recursive: true, mode: 0o700 });
    await link(file, name);
    return true;
  } catch {
    return false;
  }
}

export type MessageFiles = ReturnType<typeof createMessageFiles>;

/** The encrypted files of an archive: one for each message, with random names. */
export function createMessageFiles(directory: string) {
  const pathOf = (blob: string, ending: FileEnding) => messageFilePath(directory, blob, ending);

  /** Returns false if all these names are of the same file. */
  async function areApart(blobs: readonly string[]): Promise<boolean> {
    const entries = await Promise.all(blobs.map((blob) => stat(pathOf(blob, '.enc'), { bigint: true })));
    return new Set(entries.map(({ ino }) => ino)).size > 1;
  }

  return {
    /** Writes a message of at most `maxSize` bytes under its temporary name. Returns its size. */
    async write(
      keys: ArchiveKeys,
      blob: string,
      messageId: string,
      chunks: AsyncIterable<Uint8Array>,
      maxSize: number,
      guard: FrameGuard,
    ): Promise<number> {
      const path = pathOf(blob, '.tmp');
      const file = await createFile(path);
      const key = fileKey(keys, blob);
      const buffer = Buffer.alloc(Math.min(FRAME_BYTES, maxSize));
      try {
        let frame = 0;
        let filled = 0;
        let size = 0;
        const writeFrame = async () => {
          await guard.before(filled + TAG_BYTES);
          await file.writeFile(sealFrame(key, frame, messageId, buffer.subarray(0, filled)));
          guard.written(filled + TAG_BYTES);
          frame += 1;
          filled = 0;
        };
        for await (const chunk of chunks) {
          for (let taken = 0; taken < chunk.length; ) {
            const part = chunk.subarray(taken, taken + FRAME_BYTES - filled);
            buffer.set(part, filled);
            filled += part.length;
            taken += part.length;
            if (filled === FRAME_BYTES) await writeFrame();
          }
          size += chunk.length;
        }
        if (filled > 0 || frame === 0) await writeFrame();
        await file.sync();
        return size;
      } finally {
        buffer.fill(0);
        await file.close();
      }
    },

    share: (from: string, to: string) => shareFile(directory, from, to),

    areApart,

    /** Makes one file of several with the same contents. */
    async join([first = '', ...others]: readonly string[]): Promise<void> {
      const content = await readFile(pathOf(first, '.enc'));
      for (const other of others) {
        const path = pathOf(other, '.enc');
        const isSame = (await areApart([first, other])) && content.equals(await readFile(path));
        if (isSame && (await shareFile(directory, first, other))) await moveOver(pathOf(other, '.tmp'), path);
      }
    },

    /** Gives a complete file its final name. */
    async finish(blob: string): Promise<void> {
      await moveOver(pathOf(blob, '.tmp'), pathOf(blob, '.enc'));
    },

    /** Yields the message in pieces. Each is verified first. */
    async *read(keys: ArchiveKeys, { blob, sealedFor }: StoredLetter, size: number): AsyncGenerator<Buffer> {
      const file = await open(pathOf(blob, '.enc'), 'r');
      const key = fileKey(keys, sealedFor.blob);
      try {
        const entry = await file.stat();
        if (!entry.isFile() || entry.size !== encryptedBlobBytes(size)) throw archiveCorrupt(INCOMPLETE);
        const frames = frameCount(size);
        for (let frame = 0; frame < frames; frame += 1) {
          const length = Math.min(FRAME_BYTES, size - frame * FRAME_BYTES);
          const position = frame * (FRAME_BYTES + TAG_BYTES);
          const sealed = await readExactly(file, position, length + TAG_BYTES, () =>
            archiveCorrupt(INCOMPLETE),
          );
          const content = openFrame(key, frame, sealedFor.messageId, sealed);
          if (content.length > 0) yield content;
        }
      } finally {
        await file.close();
      }
    },

    /** A file exists under one of the two names, or not at all. */
    async remove(blob: string): Promise<void> {
      if (await removeFile(pathOf(blob, '.enc'))) return;
      await removeFile(pathOf(blob, '.tmp'));
    },
  };
}

/** Returns false if the file didn't exist. */
async function removeFile(path: string): Promise<boolean> {
  try {
    await unlink(path);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}

async function createFile(path: string): Promise<FileHandle> {
  try {
    return await open(path, 'wx', 0o600);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    return open(path, 'wx', 0o600);
  }
}
