import { once } from 'node:events';
import { startOwned } from '../owned-process.ts';

/** A screen that nobody sees, for windows that must open for real. */
export async function startVirtualDisplay({ width = 1600, height = 1000 } = {}) {
  // After its last window it would start anew, and refuse one that opens in that moment.
  const screen = ['-screen', '0', `${width}x${height}x24`, '-nolisten', 'tcp', '-noreset'];
  const server = startOwned('Xvfb', ['-displayfd', '1', ...screen]);
  const [number] = await Promise.race([once(server.stdout, 'data'), server.ended]);
  if (!server.isRunning()) throw new Error(`The virtual display did not start: ${server.errors()}`);
  return { name: `:${String(number).trim()}`, close: server.stop };
}
