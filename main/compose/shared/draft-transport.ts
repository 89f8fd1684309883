import { UserError } from '../../../shared/user-error.ts';
import type { ServiceRequest } from '../../sync/ask-service.ts';
import { createSessionRequests } from '../../sync/session-requests.ts';
import type { SyncSession } from '../../sync/sync-session.ts';
import { connectionFailure } from '../../sync/transport-problem.ts';
import { SharedDraftError } from './shared-draft-error.ts';

const TIMEOUT_MS = 15_000;
/** The service answers only when the mail server has taken the letter. */
const DELIVERY_TIMEOUT_MS = 75_000;
/** Bytes a millisecond. On such a line a large file still arrives, instead of being begun anew for ever. */
const SLOWEST_LINE = 100;
/** Several drafts come at once, each with the pictures of its signature. */
const MAX_REPLY_BYTES = 48 * 1024 * 1024;

type Options = Pick<ServiceRequest, 'body' | 'headers' | 'read'> & {
  /** The length of a file to be read. */
  length?: number;
};

/** Asks below the address of the shared drafts. */
export type AskDrafts = (
  method: NonNullable<ServiceRequest['method']>,
  path: string,
  options?: Options,
) => Promise<unknown>;

type Dependencies = Pick<Parameters<typeof createSessionRequests>[0], 'load' | 'origin' | 'fetchImpl'>;

export function createDraftTransport(dependencies: Dependencies) {
  const signedOut = () => new SharedDraftError(undefined, 401);
  const { isUsable, requireSame, request } = createSessionRequests({
    ...dependencies,
    needsDataKey: true,
    failures: {
      ownerChanged: signedOut,
      // No refusal of the service.
      ownerChangedMeanwhile: (cause) => new UserError(cause.message, { cause }),
      unavailable: signedOut,
      unreachable: connectionFailure,
      // Perhaps the page of a network that wants a sign-in first.
      unreadable: () => new SharedDraftError(undefined, 502),
    },
  });

  const askAs =
    (session: SyncSession): AskDrafts =>
    async (method, path, { body, length, ...options } = {}) => {
      const isDelivery = path.endsWith('/send') || (path.endsWith('/schedule') && method === 'POST');
      const bytes = length ?? (body instanceof Blob ? body.size : 0);
      const reply = await request(session, `/v1/shared-drafts${path}`, {
        ...options,
        method,
        body,
        timeoutMs: (isDelivery ? DELIVERY_TIMEOUT_MS : TIMEOUT_MS) + Math.ceil(bytes / SLOWEST_LINE),
        maxBytes: length ?? MAX_REPLY_BYTES,
        // With the draft as it is now.
        maxRefusalBytes: MAX_REPLY_BYTES,
      });
      if (reply.ok) return reply.value;
      throw new SharedDraftError(reply.error || undefined, reply.status);
    };

  return { isUsable, requireSame, askAs };
}
