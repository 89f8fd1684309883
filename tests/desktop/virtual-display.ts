import { once } from 'node:events';
import { startOwned } from '../owned-process.ts';

/** Starts an invisible screen for real windows. */
export async function startVirtualDisplay({ width = 1600, height = 1000 } = {}) {
  // With `-noreset` the server doesn't restart after its last window, when it would refuse a window that opens at
  // that moment.
  const screen = ['-screen', '0', `${width}x${height}x24`, '-nolisten', 'tcp', '-noreset'];
  const server = startOwned('Xvfb', ['-displayfd', '1', ...screen]);
  const [number] = await Promise.race([once(server.stdout, 'data'), server.ended]);
  if (!server.isRunning()) throw new Error(`The virtual display did not start: ${server.errors()}`);
  return { name: `:${String(number).trim()}`, close: server.stop };
}
