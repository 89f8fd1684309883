import { setTimeout as delay } from 'node:timers/promises';
import { ArchiveDiskLowError, archiveClosed, diskLowOr } from './archive-error.ts';
import type { DiskSpace } from './disk-space.ts';
import { MIN_FREE_BYTES } from './mail-archive.ts';
import type { OpenArchive } from './open-archive.ts';

const LINK_RETRY_MS = 60_000;
/** During a download, thread links are stored later and together, which writes far less to the disk. */
const LINK_PAUSE_MS = 60_000;
const DOWNLOAD_OVER_MS = 2_000;
const TICK_MS = 200;

/** Adds data in small steps when it is needed: what downloads postpone and earlier versions didn't store. */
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

  /** Returns false if the archive was closed before all messages were linked. */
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
    /** Records that a download has just stored messages. */
    noteStored(): void {
      storedAt = performance.now();
    },

    /** Resolves when the sizes of all stored messages are counted. */
    measure(archive: OpenArchive): Promise<void> {
      measuring ??= backfillStorageUsage(archive).catch((error) => {
        measuring = undefined;
        throw diskLowOr(error);
      });
      return measuring;
    },

    /** Starts linking messages to their conversations and calls `ready` when all are linked. */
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
