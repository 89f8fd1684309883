import { statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorCode } from '../../../shared/user-error.ts';
import { ArchiveDiskLowError } from './archive-error.ts';
import { MIN_FREE_BYTES } from './mail-archive.ts';

/** Between two measurements during one write, and the least that a write of unknown length reserves at a time. */
const SPACE_CHECK_BYTES = 4 * 1024 * 1024;

/** How the file system of a directory tells its free space. */
export type MeasureSpace = (path: string) => Promise<{ bavail: number; bsize: number }>;

/** What one write has reserved of the disk and what it has used. */
type SpaceShare = {
  /** Of the whole message; undefined when its length isn't known. */
  readonly expectedBytes: number | undefined;
  reservedBytes: number;
  writtenBytes: number;
  nextSpaceCheck: number;
};

export function spaceShare(expectedBytes?: number): SpaceShare {
  return { expectedBytes, reservedBytes: 0, writtenBytes: 0, nextSpaceCheck: 0 };
}

export type DiskSpace = ReturnType<typeof createDiskSpace>;

/** Shares the free space among all writes, so that together they leave the reserve alone. */
export function createDiskSpace(directory: string, measure: MeasureSpace = statfs) {
  let reservedBytes = 0;
  /** Everything written since the start. It tells how much was written while the free space was being measured. */
  let completedWriteBytes = 0;

  /** Null when the file system doesn't tell. */
  async function free(): Promise<number | null> {
    for (let path = directory; ; path = dirname(path)) {
      try {
        const { bavail, bsize } = await measure(path);
        return bavail >= 0 && bsize > 0 ? bavail * bsize : null;
      } catch (error) {
        const isMissing = errorCode(error) === 'ENOENT';
        if (!isMissing || path === dirname(path)) return null;
      }
    }
  }

  /** Replaces the write's reservation by `preferred` bytes, or by what there is when that is still enough. */
  async function reserve(
    share: SpaceShare,
    assertWriteActive: () => void,
    required: number,
    preferred = required,
  ): Promise<void> {
    const completedBefore = completedWriteBytes;
    const freeBytes = await free();
    assertWriteActive();
    const others = reservedBytes - share.reservedBytes;
    const writtenMeanwhile = completedWriteBytes - completedBefore;
    const available = (freeBytes ?? Infinity) - MIN_FREE_BYTES - others - writtenMeanwhile;
    if (required > available) {
      // Another try writes the message from its beginning.
      const needed = share.expectedBytes ?? share.writtenBytes + required;
      throw new ArchiveDiskLowError({
        requiredFreeBytes: Math.min(MIN_FREE_BYTES + needed, Number.MAX_SAFE_INTEGER),
      });
    }
    share.reservedBytes = Math.min(preferred, available);
    share.nextSpaceCheck = share.writtenBytes + SPACE_CHECK_BYTES;
    reservedBytes = others + share.reservedBytes;
  }

  return {
    free,
    reserve,

    /** Before so many bytes are written. */
    async reserveFrame(share: SpaceShare, assertWriteActive: () => void, bytes: number): Promise<void> {
      if (share.reservedBytes < bytes) {
        await reserve(share, assertWriteActive, bytes, Math.max(bytes, SPACE_CHECK_BYTES));
      } else if (share.writtenBytes >= share.nextSpaceCheck) {
        await reserve(share, assertWriteActive, share.reservedBytes);
      }
    },

    noteWritten(share: SpaceShare, bytes: number): void {
      share.writtenBytes += bytes;
      share.reservedBytes -= bytes;
      reservedBytes -= bytes;
      completedWriteBytes += bytes;
    },

    release(share: SpaceShare): void {
      reservedBytes -= share.reservedBytes;
      share.reservedBytes = 0;
    },
  };
}
