import { randomUUID } from 'node:crypto';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { moveOver } from './held-files.ts';
import { writeTemporary } from './replace-file.ts';
import { writeFailure } from './write-failure.ts';

type Replace = () => Promise<void>;

/**
 * Saves a complete file at the path that the user chose, or leaves the old one. `beforeReplacing` calls `replace`
 * itself, and may refuse until then.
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
