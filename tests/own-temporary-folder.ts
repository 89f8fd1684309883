import { chmodSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * Removes all temporary files of the tests and of the programs that they start at the end of the run, because killed
 * browsers always leave some.
 */
export default function useOwnTemporaryFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-'));
  // Mail servers run as another user, and their folders are in this one.
  chmodSync(folder, 0o711);
  process.env.TMPDIR = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
}
