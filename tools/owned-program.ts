import { join } from 'node:path';
import { startOwned } from '../tests/owned-process.ts';

/**
 * Runs a script as `npm start` runs the program: with what was compiled before, and with limits that make it tidy its
 * memory early. By itself it holds twice as much while mail is archived, and much of that for good.
 */
export function startOwnedProgram(script: string, env: NodeJS.ProcessEnv, args: readonly string[] = []) {
  const options = ['--max-semi-space-size=2', '--max-old-space-size=2000'];
  const compiledCode = join(import.meta.dirname, 'compiled-code.mjs');
  const path = join(import.meta.dirname, script);
  return startOwned(process.execPath, [...options, '--import', compiledCode, path, ...args], env);
}
