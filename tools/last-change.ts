import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';

const ROOT = join(import.meta.dirname, '..');

/** When any of these files and folders of the project last changed, in milliseconds. Zero for what is not there. */
export function lastChange(...paths: string[]): number {
  return Math.max(...paths.map((path) => newestChange(join(ROOT, path))));
}

/**
 * A removed file shows in the time of its directory. Nothing else runs yet, and asked one after the other so many small
 * questions take less time than all at once.
 */
function newestChange(path: string): number {
  const found = statSync(path, { throwIfNoEntry: false });
  if (!found?.isDirectory()) return found?.mtimeMs ?? 0;
  const entries = readdirSync(path, { recursive: true, encoding: 'utf8' });
  const times = entries.map((entry) => statSync(join(path, entry), { throwIfNoEntry: false })?.mtimeMs ?? 0);
  return Math.max(found.mtimeMs, ...times);
}
