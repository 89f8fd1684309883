import { setTimeout as delay } from 'node:timers/promises';
import type { createSerialQueue } from '../../kit/waiting/serial-queue.ts';
import type { MessageFiles } from './message-files.ts';
import type { OpenArchive } from './open-archive.ts';

type Dependencies = {
  files: MessageFiles;
  /** The queue in which files are deleted. */
  inTurn: ReturnType<typeof createSerialQueue>;
  isClosed: () => boolean;
};

/** After each step, the work pauses for this many times the duration of the step. */
const REST_AFTER_STEP = 2;

/**
 * Letters with the same contents share one file. Many programs copy a profile with a separate file for each of them.
 * This joins such files again, in the background.
 */
export async function joinCopiedFiles({ ask }: OpenArchive, { files, inTurn, isClosed }: Dependencies) {
  const first = await ask('sharedFiles', 0);
  if (!first || !(await files.areApart(first.blobs))) return;
  // The first ones are joined last: as long as they are apart, the next start continues.
  for (let last = first; !isClosed(); ) {
    const startedAt = performance.now();
    const next = await ask('sharedFiles', last.contents);
    await inTurn(() => files.join((next ?? first).blobs)).catch(() => {});
    if (!next) return;
    last = next;
    await delay((performance.now() - startedAt) * REST_AFTER_STEP, undefined, { ref: false });
  }
}
