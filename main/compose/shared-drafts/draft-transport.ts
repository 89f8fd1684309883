import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { ServiceRequest } from '../../sync/service/ask-service.ts';
import { createSessionRequests } from '../../sync/service/session-requests.ts';
import { connectionFailure } from '../../sync/service/transport-problem.ts';
import type { SyncSession } from '../../sync/session/sync-session.ts';
import { SharedDraftError } from './shared-draft-error.ts';

const TIMEOUT_MS = 15_000;
/** For sending and scheduling: the service may answer only after the mail server has taken the letter. */
const DELIVERY_TIMEOUT_MS = 75_000;
/** In bytes per millisecond. Large files get more time, otherwise they would never arrive on a slow line. */
const SLOWEST_LINE = 100;
/** A list has several drafts, each with the pictures of its signature. */
const MAX_REPLY_BYTES = 48 * 1024 * 1024;

/** Sends a request to a path below the address of the shared drafts. */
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
        // A refusal includes the draft as it is now.
        maxRefusalBytes: MAX_REPLY_BYTES,
      }).catch((cause: Error) => {
        // The user was signed out during the request, so nobody knows whether it was carried out.
        throw new UserError(cause.message, { cause });
      });
      if (reply.ok) return isRecord(reply.value) ? reply.value : {};
      const { status, error, problem } = reply;
      if (status > 0) throw new SharedDraftError(error || undefined, status);
      // An unreadable answer may be the sign-in page of a public network.
      throw problem instanceof UserError ? new SharedDraftError(undefined, 502) : connectionFailure(problem);
    };

  return { isUsable, requireSame, askAs };
}
