import type { OperationTable } from '../../../shared/bridge/operations.ts';
import { isRecord } from '../../../shared/records.ts';
import { askService } from './ask-service.ts';

const TIMEOUT_MS = 5_000;
const MAX_REPLY_BYTES = 8_192;

type Dependencies = { fetch: typeof fetch; syncOrigin: string; timeoutMs?: number };

export function createSyncConnectivity({ fetch, syncOrigin, timeoutMs = TIMEOUT_MS }: Dependencies) {
  return {
    /** Returns whether the sync service is reachable and healthy; never fails. */
    async checkSyncConnectivity() {
      const address = `${syncOrigin}/health`;
      const maxBytes = MAX_REPLY_BYTES;
      const reply = await askService({ fetchImpl: fetch, address, timeoutMs, maxBytes });
      return reply.ok && isRecord(reply.value) && reply.value.status === 'ok';
    },
  } satisfies Partial<OperationTable>;
}
