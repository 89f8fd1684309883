import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { waitAtMost } from '../../kit/waiting/wait-at-most.ts';
import { addressNotOpened } from '../desktop-failures.ts';
import type { AddressOptions } from '../desktop-shell.ts';
import { oneTimeAddress } from './one-time-address.ts';

/** On some desktops the helper runs as long as the browser that it started. */
const FAILURE_TIME = 3_000;

export async function openAddress(
  address: string,
  env: NodeJS.ProcessEnv,
  { isSecret = false }: AddressOptions = {},
): Promise<void> {
  try {
    const { href } = new URL(address);
    const shown = isSecret ? await oneTimeAddress(href) : href;
    const helper = spawn('xdg-open', [shown], { env, stdio: 'ignore', detached: true });
    helper.unref();
    const [code] = await waitAtMost(FAILURE_TIME, once(helper, 'exit'), [0]);
    if (code !== 0) throw new Error(`xdg-open ended with ${code}`);
  } catch (cause) {
    throw addressNotOpened(cause);
  }
}
