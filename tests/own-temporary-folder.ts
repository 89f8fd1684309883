import { chmodSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * All that tests and the programs they start leave among the temporary files goes with the run: browsers that are killed leave
 * something every time.
 */
export default function useOwnTemporaryFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-'));
  // Mail servers run as a user of their own, and their folders lie in it.
  chmodSync(folder, 0o711);
  process.env.TMPDIR = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
}
