import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import type { SyncSession } from './sync-session.ts';

const RETRY_MS = 15 * 60 * 1000;

type Upkeep = { token: string | undefined; done: Promise<void> | undefined; retryAt: number };

/** Returns a function that runs once at a time for a session, and pauses if `run` returns false (not supported). */
export function createUpkeep(run: (session: SyncSession) => Promise<boolean>) {
  let latest: Upkeep = { token: undefined, done: undefined, retryAt: 0 };

  async function runAndNote(upkeep: Upkeep, session: SyncSession): Promise<void> {
    try {
      if (!(await run(session))) upkeep.retryAt = Date.now() + RETRY_MS;
    } finally {
      upkeep.done = undefined;
    }
  }

  return async (session: SyncSession): Promise<void> => {
    const { token } = session;
    if (latest.token !== token) latest = { token, done: undefined, retryAt: 0 };
    if (!isPauseOver(latest.retryAt, RETRY_MS)) return;
    latest.done ??= runAndNote(latest, session);
    await latest.done;
  };
}
