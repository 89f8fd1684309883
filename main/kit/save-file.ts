import { randomUUID } from 'node:crypto';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { moveOver } from './held-files.ts';
import { writeTemporary } from './replace-file.ts';
import { writeFailure } from './write-failure.ts';

type Replace = () => Promise<void>;

/**
 * Puts a complete file at the path that the user chose, or leaves what was there. `beforeReplacing` may refuse at the
 * last moment; it calls `replace` itself.
 */
export async function saveFile(
  path: string,
  content: Uint8Array | Readable,
  beforeReplacing: (replace: Replace) => Promise<void> = (replace) => replace(),
  temporary = join(dirname(path), `.velmora-${randomUUID()}.tmp`),
): Promise<void> {
  try {
    await writeTemporary(temporary, content, () => beforeReplacing(() => moveOver(temporary, path)));
  } catch (error) {
    throw writeFailure(error, 'Выберите другое место и повторите.');
  }
}
