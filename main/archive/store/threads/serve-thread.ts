/*
 * Answers each message from the parent thread with a reply of the same id, which holds either the
 * result or a packed failure.
 */
import { parentPort } from 'node:worker_threads';
import { packFailure, type ThreadCall, type ThreadReply } from './thread-messages.ts';

/** Serves the calls that reach this thread. The first call runs `create`. */
export function serveThread(create: () => Record<string, unknown>): void {
  let operations: Record<string, unknown> | undefined;

  const answer = async ({ id, name, args }: ThreadCall): Promise<ThreadReply> => {
    try {
      // If `create` throws, `operations` stays undefined: this call gets the failure, and the next
      // one tries again.
      operations ??= create();
      const operation = operations[name] as (...args: unknown[]) => unknown;
      return { id, value: await operation(...args) };
    } catch (error) {
      return { id, failure: packFailure(error) };
    }
  };
  parentPort?.on('message', async (call: ThreadCall) => parentPort?.postMessage(await answer(call)));
}
