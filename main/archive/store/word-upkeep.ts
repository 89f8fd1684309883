import { setTimeout as delay } from 'node:timers/promises';
import type { DiskSpace } from './disk-space.ts';
import { MIN_FREE_BYTES } from './mail-archive.ts';
import type { OpenArchive } from './open-archive.ts';

/** Waits until the program has started and a download has progressed. */
const BEGIN_AFTER_MS = 30_000;
/** After each step, the work pauses for this many times the duration of the step. */
const REST_AFTER_STEP = 2;

/** Adds missing word filters: of large letters and of earlier versions. Until then searches open these letters. */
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
      if (without.length === 0) return;
      await ask('addLetterWords', without, await letters.readWords(without));
      await delay((performance.now() - started) * REST_AFTER_STEP);
    }
  }

  return {
    /** Schedules the work, because there may be letters without a filter. */
    plan(archive: OpenArchive): void {
      if (begin || isClosed()) return;
      begin = setTimeout(async () => {
        // After a failure, the next run continues.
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
