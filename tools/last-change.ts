import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';

const ROOT = join(import.meta.dirname, '..');

/** Returns when any of these files and folders last changed, in milliseconds; 0 if they don't exist. */
export function lastChange(...paths: string[]): number {
  return Math.max(...paths.map((path) => newestChange(join(ROOT, path))));
}

/**
 * The time of a directory shows removed files. The synchronous calls are faster here than thousands of parallel ones,
 * and nothing else is running yet.
 */
function newestChange(path: string): number {
  const found = statSync(path, { throwIfNoEntry: false });
  if (!found?.isDirectory()) return found?.mtimeMs ?? 0;
  const entries = readdirSync(path, { recursive: true, encoding: 'utf8' });
  const times = entries.map((entry) => statSync(join(path, entry), { throwIfNoEntry: false })?.mtimeMs ?? 0);
  return Math.max(found.mtimeMs, ...times);
}
