import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { ServiceRequest } from '../../sync/ask-service.ts';
import { createSessionRequests } from '../../sync/session-requests.ts';
import type { SyncSession } from '../../sync/sync-session.ts';
import { connectionFailure } from '../../sync/transport-problem.ts';
import { SharedDraftError } from './shared-draft-error.ts';

const TIMEOUT_MS = 15_000;
/** For a letter that is handed over. The service answers only when the mail server has taken it. */
const DELIVERY_TIMEOUT_MS = 75_000;
/** Bytes a millisecond. On such a line a large file still arrives, instead of being begun anew for ever. */
const SLOWEST_LINE = 100;
/** Several drafts come at once, each with the pictures of its signature. */
const MAX_REPLY_BYTES = 48 * 1024 * 1024;

/** Asks below the address of the shared drafts. */
export type AskDrafts = (
  method: NonNullable<ServiceRequest['method']>,
  path: string,
  options?: Pick<ServiceRequest, 'body' | 'headers' | 'read'>,
) => Promise<JsonRecord>;

type Dependencies = Pick<Parameters<typeof createSessionRequests>[0], 'load' | 'origin' | 'fetchImpl'>;

export function createDraftTransport(dependencies: Dependencies) {
  const { isUsable, requireSame, request } = createSessionRequests({
    ...dependencies,
    needsDataKey: true,
    ownerChanged: () => new SharedDraftError(undefined, 401),
  });

  const askAs =
    (session: SyncSession): AskDrafts =>
    async (method, path, options = {}) => {
      const bytes = options.body instanceof Blob ? options.body.size : 0;
      await requireSame(session);
      const reply = await request(session, `/v1/shared-drafts${path}`, {
        ...options,
        method,
        timeoutMs: (method === 'POST' ? DELIVERY_TIMEOUT_MS : TIMEOUT_MS) + bytes / SLOWEST_LINE,
        mayTakeLonger: true,
        maxBytes: MAX_REPLY_BYTES,
        // With the draft as it is now.
        maxRefusalBytes: MAX_REPLY_BYTES,
      }).catch((cause: Error) => {
        // Signed out while the service was at it: this is no refusal, and nobody knows what was done.
        throw new UserError(cause.message, { cause });
      });
      if (reply.ok) return isRecord(reply.value) ? reply.value : {};
      const { status, error, problem } = reply;
      if (status > 0) throw new SharedDraftError(error || undefined, status);
      // What can't be read may be the page of a network that wants a sign-in first.
      throw problem instanceof UserError ? new SharedDraftError(undefined, 502) : connectionFailure(problem);
    };

  return { isUsable, requireSame, askAs };
}
