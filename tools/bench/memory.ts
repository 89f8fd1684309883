import { readFile } from 'node:fs/promises';
import type { Sandbox } from '../sandbox/sandbox.ts';

/** What the program's process holds of the machine's memory, in megabytes. */
export async function memory({ processId }: Pick<Sandbox, 'processId'>): Promise<number> {
  const status = await readFile(`/proc/${processId}/status`, 'utf8');
  return Number(/^VmRSS:\s+(\d+) kB$/m.exec(status)?.[1]) / 1024;
}
