import type { SecretStore } from '../../shell/desktop-shell.ts';
import type { IndexClient } from './index/index-client.ts';
import { type OpenArchive, openArchive, putAside } from './open-archive.ts';
import type { RunningWrites } from './running-writes.ts';

type Dependencies = {
  directory: string;
  blobs: string;
  secrets: SecretStore;
  isDateOrdered: boolean;
  running: RunningWrites;
  onOpened: (archive: OpenArchive) => void;
};

/** Keeps the archive open while the program runs: opens it at the first use, and again after it was lost or damaged. */
export function createLastingArchive({ running, onOpened, ...place }: Dependencies) {
  let opening: ReturnType<typeof openArchive> | undefined;
  /** Must finish before the archive can be opened again. */
  let renewal: (() => Promise<void>) | undefined;
  /** Set after the index was found damaged once. That may have been a short failure of the memory or a network drive. */
  let isDoubtful = false;

  async function ready(): Promise<OpenArchive> {
    if (opening) return opening;
    const started = open(() => {
      if (opening === started) opening = undefined;
    });
    opening = started;
    return started;
  }

  async function open(forget: () => void) {
    try {
      await renewal?.();
      const archive = await openArchive({
        ...place,
        onLost: forget,
        // Some damage is found only when a letter is read.
        onDamage() {
          renewLater(archive);
          forget();
        },
      });
      onOpened(archive);
      return archive;
    } catch (error) {
      forget();
      throw error;
    }
  }

  /** Makes the next use reopen the damaged archive. Running writes fail, as if the thread had ended. */
  function renewLater(archive: IndexClient): void {
    renewal ??= async () => {
      running.cancel(() => true);
      await archive.close().catch(() => {});
      await running.settled();
      if (isDoubtful) await putAside(place.directory);
      isDoubtful = !isDoubtful;
      renewal = undefined;
    };
  }

  return {
    ready,
    isOpen: () => opening !== undefined,
    /** Runs `end` with the open archive, then closes it. */
    async close(end: (archive: OpenArchive) => Promise<void>): Promise<void> {
      const archive = await opening?.catch(() => undefined);
      if (!archive) return renewal?.();
      try {
        await end(archive);
      } finally {
        await archive.close();
      }
    },
  };
}
