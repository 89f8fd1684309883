import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { readLimited } from '../read-limited.ts';
import { unreadableSettings } from '../settings/settings-conflict.ts';
import type { SyncSession } from '../sync-session.ts';
import type { FetchedDocument } from './merge-plan.ts';
import { openWorkspace, sealWorkspace, type WorkspaceDocument } from './sealed-workspace.ts';

const TIMEOUT_MS = 6_000;
/** The longest sealed document, with its revision. */
const MAX_REPLY_BYTES = 1_398_232;

export class DocumentRequestError extends UserError {
  readonly status: number;

  constructor(status: number) {
    super('Не удалось синхронизировать настройки почты.');
    this.status = status;
  }
}

type Dependencies = { origin: string; fetchImpl: typeof fetch };

/** Reads and replaces the sealed document. Unlike other requests of the account, none of these ends the session. */
export function createDocumentClient({ origin, fetchImpl }: Dependencies) {
  async function request({ token }: SyncSession, body?: object): Promise<unknown> {
    const response = await fetchImpl(`${origin}/v1/workspace`, {
      method: body ? 'PUT' : 'GET',
      headers: { Authorization: `Bearer ${token}`, ...(body && { 'Content-Type': 'application/json' }) },
      ...(body && { body: JSON.stringify(body) }),
      redirect: 'error',
      credentials: 'omit',
      cache: 'no-store',
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    if (response.ok) return readLimited(response, MAX_REPLY_BYTES);
    await response.body?.cancel().catch(() => {});
    throw new DocumentRequestError(response.status);
  }

  return {
    async read(session: SyncSession): Promise<FetchedDocument> {
      const reply = await request(session);
      const document = openWorkspace(reply, session);
      return { revision: Number(isRecord(reply) && reply.revision), document };
    },
    /** Refused with the status 409 when someone else has written since `baseRevision`. */
    async write(session: SyncSession, document: WorkspaceDocument, baseRevision: number): Promise<void> {
      const payload = sealWorkspace(document, session, baseRevision + 1);
      const reply = await request(session, { baseRevision, payload });
      if (!isRecord(reply) || reply.revision !== baseRevision + 1) throw unreadableSettings();
    },
  };
}
export type DocumentClient = ReturnType<typeof createDocumentClient>;
