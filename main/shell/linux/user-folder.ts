import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';

/** Returns a folder that the user can move with a variable such as XDG_CONFIG_HOME. `usual`: where it is in the home folder. */
export function userFolder(env: NodeJS.ProcessEnv, variable: string, usual: string): string {
  const chosen = env[variable];
  return chosen && isAbsolute(chosen) ? chosen : join(env.HOME || homedir(), usual);
}
