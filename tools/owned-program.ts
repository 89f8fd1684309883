import { join } from 'node:path';
import manifest from '../package.json' with { type: 'json' };
import { startOwned } from '../tests/owned-process.ts';

/**
 * Runs a script as `npm start` runs the program: with what was compiled before, and with limits that make it tidy its
 * memory early. By itself it holds twice as much while mail is archived, and much of that for good.
 */
export function startOwnedProgram(script: string, env: NodeJS.ProcessEnv, args: readonly string[] = []) {
  const options = manifest.scripts.start.split(' ').slice(1, -1);
  return startOwned(process.execPath, [...options, join(import.meta.dirname, script), ...args], env);
}
