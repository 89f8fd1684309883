import { setTimeout as pause } from 'node:timers/promises';
import { startLocalServer } from '../stand-ins/local-server.ts';
import { createSyncService, type SyncService } from './sync-service.ts';

/** Starts the stand-in for separate programs. Like the real service it also works between requests. */
export async function startSyncServer(options: Parameters<typeof createSyncService>[0] = {}) {
  const server = await startLocalServer((origin) => {
    const service = createSyncService({ ...options, origin });
    return {
      service,
      answer: (path, request) => service.fetch(origin + path, request),
      // Looked up for every page, because a test may replace it to refuse or to leave the page open.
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

/** Sends letters that are due and applies the rules to new ones. */
async function workOn({ allUsers, ...work }: SyncService, signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    for (const user of allUsers()) {
      const steps = [work.sendDueDrafts(user), work.sendDueReminders(user), work.applyRules(user)];
      // If a mail server can't be reached now, the next round tries again.
      await Promise.allSettled(steps);
    }
    await pause(1_000, undefined, { signal, ref: false }).catch(() => {});
  }
}
