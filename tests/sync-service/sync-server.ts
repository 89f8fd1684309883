import { setTimeout as pause } from 'node:timers/promises';
import { startLocalServer } from '../stand-ins/local-server.ts';
import { createSyncService, type SyncService } from './sync-service.ts';

/** The stand-in for programs that run by themselves. Like the real service it works on while nobody asks anything. */
export async function startSyncServer(options: Parameters<typeof createSyncService>[0] = {}) {
  const server = await startLocalServer((origin) => {
    const service = createSyncService({ ...options, origin });
    return {
      service,
      answer: (path, request) => service.fetch(origin + path, request),
      // Looked up for every page: a test can have the person refuse, or leave the page open.
      openPage: (address) => service.answerSignInPage(address),
    };
  });
  const ended = new AbortController();
  const working = workOn(server.service, ended.signal);

  async function close() {
    ended.abort();
    await working;
    await server.close();
  }
  return { ...server, close, [Symbol.asyncDispose]: close };
}

/** Sends what has become due and files new letters by the rules. */
async function workOn({ allUsers, ...work }: SyncService, signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    for (const user of allUsers()) {
      const steps = [work.sendDueDrafts(user), work.sendDueReminders(user), work.applyRules(user)];
      // A mail server that can't be reached now is asked again.
      await Promise.allSettled(steps);
    }
    await pause(1_000, undefined, { signal, ref: false }).catch(() => {});
  }
}
