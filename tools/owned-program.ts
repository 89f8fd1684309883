import { join } from 'node:path';
import { startOwned } from '../tests/owned-process.ts';
import { compiledProgram } from './compiled-program.ts';
import { PROGRAM_ENVIRONMENT, PROGRAM_OPTIONS } from './program-process.ts';

type Arguments = [script: string, env: NodeJS.ProcessEnv, args?: readonly string[]];

/** Starts a script that runs the program, in the same way as `npm start`. */
export async function startOwnedProgram(...[script, env, args]: Arguments) {
  return startLikeProgram(await compiledProgram(join(import.meta.dirname, script)), env, args);
}

/** Starts a script in a process with the program's limits. */
export function startLikeProgram(...[script, env, args = []]: Arguments) {
  const limited = { ...env, ...PROGRAM_ENVIRONMENT };
  return startOwned(process.execPath, [...PROGRAM_OPTIONS, script, ...args], limited);
}
