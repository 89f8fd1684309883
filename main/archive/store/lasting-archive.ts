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

/** The archive for as long as the program runs. It opens at its first use, and anew after it was lost or damaged. */
export function createLastingArchive({ running, onOpened, ...place }: Dependencies) {
  let opening: ReturnType<typeof openArchive> | undefined;
  /** What is to be done before the archive can be opened anew. */
  let renewal: (() => Promise<void>) | undefined;
  /** The index was damaged when it was read. It may be the memory or a network drive that has failed for a moment. */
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
        // Some damage shows only when a letter is looked for.
        onDamage() {
          renewLater(archive, putAsideWhenSure);
          forget();
        },
        onWritable() {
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

  /** What is under way fails, as if the thread had ended. */
  function renewLater(archive: IndexClient, prepare = async () => {}): void {
    renewal ??= async () => {
      running.cancel(() => true);
      await archive.close().catch(() => {});
      await running.settled();
      await prepare();
      renewal = undefined;
    };
  }

  async function putAsideWhenSure(): Promise<void> {
    if (isDoubtful) await putAside(place.directory);
    isDoubtful = !isDoubtful;
  }

  return {
    ready,
    isOpen: () => opening !== undefined,
    /** Settles when `end` has been done with the open archive, and it is closed. */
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
