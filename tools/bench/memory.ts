import { readFile } from 'node:fs/promises';
import type { Sandbox } from '../sandbox/sandbox.ts';

/** Returns the memory of the program's main process in megabytes. */
export async function memory({ processId }: Pick<Sandbox, 'processId'>): Promise<number> {
  const status = await readFile(`/proc/${processId}/status`, 'utf8');
  return Number(/^VmRSS:\s+(\d+) kB$/m.exec(status)?.[1]) / 1024;
}
