import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import { UserError } from '../../../shared/user-error.ts';

/** On Ubuntu "chromium-browser" only starts the snap "chromium", or asks to install it. */
const NAMES = ['chromium', 'google-chrome-stable', 'google-chrome', 'chromium-browser'];
/** On Ubuntu the browser is here, also if PATH doesn't include it. */
const SNAPS = '/snap/bin';

/** Returns the browser for the window: VELMORA_CHROMIUM if set, otherwise the first one on PATH. */
export function findChromium(env: NodeJS.ProcessEnv = process.env): string {
  if (env.VELMORA_CHROMIUM) return env.VELMORA_CHROMIUM;
  for (const name of NAMES) {
    for (const directory of [...(env.PATH ?? '').split(delimiter), SNAPS]) {
      const path = join(directory, name);
      if (isExecutable(path)) return path;
    }
  }
  throw new UserError(
    'Не найден браузер Chromium. Установите его или укажите путь в переменной VELMORA_CHROMIUM.',
  );
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
