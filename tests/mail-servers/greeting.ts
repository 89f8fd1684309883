import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { connect } from 'node:tls';

/** Waits until a server that was just started says its first word. `check` throws when it never will. */
export async function waitForGreeting(
  port: number,
  ca: string,
  check: () => void | Promise<void>,
): Promise<void> {
  while (!(await greets(port, ca))) {
    await check();
    await pause(20);
  }
}

async function greets(port: number, ca: string): Promise<boolean> {
  const socket = connect({ port, host: 'localhost', ca });
  try {
    await once(socket, 'data', { signal: AbortSignal.timeout(5000) });
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}
