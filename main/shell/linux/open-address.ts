import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import { addressNotOpened } from '../desktop-failures.ts';

/** Some desktops keep the helper running as long as the browser it started. */
const FAILURE_TIME = 3_000;

export async function openAddress(address: string, env: NodeJS.ProcessEnv): Promise<void> {
  try {
    const helper = spawn('xdg-open', [new URL(address).href], { env, stdio: 'ignore', detached: true });
    helper.unref();
    const [code] = await Promise.race([once(helper, 'exit'), delay(FAILURE_TIME, [0], { ref: false })]);
    if (code !== 0) throw new Error(`xdg-open ended with ${code}`);
  } catch (cause) {
    throw addressNotOpened(cause);
  }
}
