import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { createSessionRequests } from '../service/session-requests.ts';
import { connectionFailure } from '../service/transport-problem.ts';
import type { SyncSession } from '../session/sync-session.ts';
import { unreadableSettings } from '../settings/settings-conflict.ts';
import type { FetchedDocument } from './merge-plan.ts';
import { openSharedDocument, type SharedDocument, sealSharedDocument } from './sealed-settings.ts';

const TIMEOUT_MS = 6_000;
/** The longest sealed document with its revision. */
const MAX_REPLY_BYTES = 1_398_232;

export class DocumentRequestError extends UserError {
  readonly status: number;

  constructor(status: number) {
    super('Не удалось синхронизировать настройки почты.');
    this.status = status;
  }
}

type Dependencies = Pick<Parameters<typeof createSessionRequests>[0], 'load' | 'origin' | 'fetchImpl'>;

/** Reads and replaces the sealed document. Failed requests never end the session. */
export function createDocumentClient(dependencies: Dependencies) {
  const { request } = createSessionRequests({
    ...dependencies,
    needsDataKey: true,
    ownerChanged: () => new DocumentRequestError(401),
  });

  async function ask(session: SyncSession, body?: object): Promise<unknown> {
    const method = body ? 'PUT' : 'GET';
    const options = { method, body, timeoutMs: TIMEOUT_MS, maxBytes: MAX_REPLY_BYTES } as const;
    const reply = await request(session, '/v1/workspace', options);
    if (reply.ok) return reply.value;
    throw reply.status === 0 ? connectionFailure(reply.problem) : new DocumentRequestError(reply.status);
  }

  return {
    async read(session: SyncSession): Promise<FetchedDocument> {
      const reply = await ask(session);
      const document = await openSharedDocument(reply, session);
      return { revision: Number(isRecord(reply) && reply.revision), document };
    },
    /** Fails with status 409 if another client has written since `baseRevision`. */
    async write(session: SyncSession, document: SharedDocument, baseRevision: number): Promise<void> {
      const payload = await sealSharedDocument(document, session, baseRevision + 1);
      const reply = await ask(session, { baseRevision, payload });
      if (!isRecord(reply) || reply.revision !== baseRevision + 1) throw unreadableSettings();
    },
  };
}
export type DocumentClient = ReturnType<typeof createDocumentClient>;
