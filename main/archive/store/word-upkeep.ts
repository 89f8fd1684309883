import { setTimeout as delay } from 'node:timers/promises';
import type { DiskSpace } from './disk-space.ts';
import { MIN_FREE_BYTES } from './mail-archive.ts';
import type { OpenArchive } from './open-archive.ts';

/** By then the program has started, and a download has come further. */
const BEGIN_AFTER_MS = 30_000;
/** So much longer than a step takes the processor is left to others. */
const REST_AFTER_STEP = 2;

/**
 * Finds out which words letters have that were stored without: large ones, and those of earlier versions. Until then
 * each search has to open them.
 */
export function createWordUpkeep(space: DiskSpace, isClosed: () => boolean, beginAfterMs = BEGIN_AFTER_MS) {
  let begin: NodeJS.Timeout | undefined;
  let running: Promise<void> | undefined;

  async function makeUp({ ask, letters }: OpenArchive): Promise<void> {
    while (!isClosed()) {
      const freeBytes = await space.free();
      if (freeBytes !== null && freeBytes < MIN_FREE_BYTES) return;
      const started = performance.now();
      const without = await ask('lettersWithoutWords');
      if (isClosed()) return;
      if (without.length > 0) await ask('addLetterWords', without, await letters.readWords(without));
      else if (!(await ask('joinLetterWords'))) return;
      await delay((performance.now() - started) * REST_AFTER_STEP);
    }
  }

  return {
    /** There may be such letters. */
    plan(archive: OpenArchive): void {
      if (begin || isClosed()) return;
      begin = setTimeout(async () => {
        // A failure leaves the rest to the next time.
        running = makeUp(archive).catch(() => {});
        await running;
        begin = undefined;
      }, beginAfterMs).unref();
    },

    async settled(): Promise<void> {
      clearTimeout(begin);
      await running;
    },
  };
}
