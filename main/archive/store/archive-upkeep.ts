import { ArchiveDiskLowError, archiveClosed, diskLowOr } from './archive-error.ts';
import type { DiskSpace } from './disk-space.ts';
import { MIN_FREE_BYTES } from './mail-archive.ts';
import type { OpenArchive } from './open-archive.ts';

const LINK_RETRY_MS = 60_000;
const BATCHES_BETWEEN_SPACE_CHECKS = 16;

/** Adds what archives of earlier versions lack, a few messages at a time and only when it is needed. */
export function createArchiveUpkeep(space: DiskSpace, isClosed: () => boolean) {
  let measuring: Promise<void> | undefined;
  let linking: Promise<void> | undefined;
  let linkRetryAt = 0;

  async function backfillStorageUsage({ ask }: OpenArchive): Promise<void> {
    do {
      if (isClosed()) throw archiveClosed();
    } while (await ask('measureMessages'));
  }

  /** False when the archive was closed before the end. */
  async function backfillThreadLinks({ ask }: OpenArchive): Promise<boolean> {
    for (let batch = 0; ; batch += 1) {
      const freeBytes = batch % BATCHES_BETWEEN_SPACE_CHECKS === 0 ? await space.free() : null;
      if (isClosed()) return false;
      if (freeBytes !== null && freeBytes < MIN_FREE_BYTES) throw new ArchiveDiskLowError();
      if (!(await ask('linkMessages'))) return true;
    }
  }

  return {
    /** Settles when every stored message is counted. */
    measure(archive: OpenArchive): Promise<void> {
      measuring ??= backfillStorageUsage(archive).catch((error) => {
        measuring = undefined;
        throw diskLowOr(error);
      });
      return measuring;
    },

    /** Begins to link messages to their conversations and calls `ready` when all are linked. */
    link(archive: OpenArchive, ready: (() => void) | undefined): void {
      if (linking || performance.now() < linkRetryAt) return;
      linking = backfillThreadLinks(archive)
        .then((isDone) => {
          if (isDone) ready?.();
        })
        .catch(() => {
          linkRetryAt = performance.now() + LINK_RETRY_MS;
        })
        .finally(() => {
          linking = undefined;
        });
    },

    async settled(): Promise<void> {
      await Promise.allSettled([measuring, linking]);
    },
  };
}
