import type { OperationTable } from '../../shared/bridge/operations.ts';
import { isRecord } from '../../shared/records.ts';
import { readLimited } from './read-limited.ts';

const TIMEOUT_MS = 5_000;
const MAX_REPLY_BYTES = 8_192;

type Dependencies = { fetch: typeof fetch; syncOrigin: string; timeoutMs?: number };

export function createSyncConnectivity({ fetch, syncOrigin, timeoutMs = TIMEOUT_MS }: Dependencies) {
  return {
    /** Whether the sync service is there and well. It never fails. */
    async checkSyncConnectivity() {
      try {
        const response = await fetch(`${syncOrigin}/health`, {
          credentials: 'omit',
          cache: 'no-store',
          redirect: 'error',
          signal: AbortSignal.timeout(timeoutMs),
        });
        const reply = await readLimited(response, MAX_REPLY_BYTES);
        return response.ok && isRecord(reply) && reply.status === 'ok';
      } catch {
        return false;
      }
    },
  } satisfies Partial<OperationTable>;
}
