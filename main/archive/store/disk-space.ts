import { statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorCode } from '../../../shared/user-error.ts';
import { ArchiveDiskLowError } from './archive-error.ts';
import { MIN_FREE_BYTES } from './mail-archive.ts';

/** Bytes between two checks of the free space, and the least that a write of unknown length reserves. */
const SPACE_CHECK_BYTES = 4 * 1024 * 1024;

/** Returns the free space of a directory's file system. */
export type MeasureSpace = (path: string) => Promise<{ bavail: number; bsize: number }>;

/** The disk space that one write has reserved and used. */
type SpaceShare = {
  /** The size of the whole encrypted message; undefined when unknown. */
  readonly expectedBytes: number | undefined;
  reservedBytes: number;
  writtenBytes: number;
  nextSpaceCheck: number;
};

export function spaceShare(expectedBytes?: number): SpaceShare {
  return { expectedBytes, reservedBytes: 0, writtenBytes: 0, nextSpaceCheck: 0 };
}

export type DiskSpace = ReturnType<typeof createDiskSpace>;

/** Divides the free space among all writes, so that together they don't use up the reserve. */
export function createDiskSpace(directory: string, measure: MeasureSpace = statfs) {
  let reservedBytes = 0;
  /** All bytes written since the start. The difference shows how much was written during a measurement of free space. */
  let completedWriteBytes = 0;

  /** Returns null when the file system doesn't report its free space. */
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

  /** Changes the write's reservation to `preferred` bytes, or to the available space if that is at least `required`. */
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
      // A retry writes the message from the beginning, so it needs the full size.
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

    /** Reserves room for the next `bytes` of a write. */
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
