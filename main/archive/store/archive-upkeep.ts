import { setTimeout as delay } from 'node:timers/promises';
import { ArchiveDiskLowError, archiveClosed, diskLowOr } from './archive-error.ts';
import type { DiskSpace } from './disk-space.ts';
import { MIN_FREE_BYTES } from './mail-archive.ts';
import type { OpenArchive } from './open-archive.ts';

const LINK_RETRY_MS = 60_000;
/** While a download goes on, the links of its messages wait for each other: together they cost the disk far less. */
const LINK_PAUSE_MS = 60_000;
const DOWNLOAD_OVER_MS = 2_000;
const TICK_MS = 200;

/** Adds what a download leaves for later and archives of earlier versions lack, step by step and only when it is needed. */
export function createArchiveUpkeep(space: DiskSpace, isClosed: () => boolean) {
  let measuring: Promise<void> | undefined;
  let linking: Promise<void> | undefined;
  let linkRetryAt = 0;
  let storedAt = -Infinity;

  async function backfillStorageUsage({ ask }: OpenArchive): Promise<void> {
    do {
      if (isClosed()) throw archiveClosed();
    } while (await ask('measureMessages'));
  }

  /** False when the archive was closed before the end. */
  async function backfillThreadLinks({ ask }: OpenArchive): Promise<boolean> {
    const latest = performance.now() + LINK_PAUSE_MS;
    while (performance.now() < Math.min(storedAt + DOWNLOAD_OVER_MS, latest)) {
      if (isClosed()) return false;
      await delay(TICK_MS);
    }
    for (;;) {
      const freeBytes = await space.free();
      if (isClosed()) return false;
      if (freeBytes !== null && freeBytes < MIN_FREE_BYTES) throw new ArchiveDiskLowError();
      if (!(await ask('linkMessages'))) return true;
    }
  }

  return {
    /** Part of a download was stored. */
    noteStored(): void {
      storedAt = performance.now();
    },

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
