/*
 * Builds the operation that sends one letter to the sync service and returns its translation. A
 * call first gets the session for the owner named in the input, because the request body needs
 * both its user and its languages. The body is then posted, and the reply is either read as a
 * result or turned into a translation error.
 */
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { isRecord } from '../../shared/records.ts';
import type { MailTranslationCapabilities } from '../../shared/translation/capabilities.ts';
import { mailTranslationBody, readMailTranslationResult } from '../../shared/translation/mail-translation.ts';
import { mailTranslationError } from '../../shared/translation/translation-errors.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { createSessionRequests } from '../sync/service/session-requests.ts';
import type { SyncSession } from '../sync/session/sync-session.ts';

const DEADLINE_MS = 45_000;
const MAX_BYTES = 262_144;

type Dependencies = Pick<ProfileStore, 'load'> & {
  origin: string;
  fetchImpl: typeof fetch;
  capabilities(session: SyncSession): MailTranslationCapabilities | undefined;
};

/** Translates letters through the sync service. */
export function createDesktopMailTranslation({ load, origin, fetchImpl, capabilities }: Dependencies) {
  const { requireSession, request } = createSessionRequests({
    load,
    origin,
    fetchImpl,
    // An empty list of languages still counts as served; only `undefined` does not.
    isServed: (session) => capabilities(session) !== undefined,
    ownerChanged: () => mailTranslationError('mail_translation_owner_changed'),
    unavailable: () => mailTranslationError('mail_translation_unavailable'),
  });

  return {
    async translateMail(input) {
      // An input that is no record names no owner, so `undefined` is passed on instead of failing
      // here on the property access.
      const session = await requireSession(isRecord(input) ? input.syncOwner : undefined);
      // The capabilities are asked for a second time here. If there are none by now, the empty
      // list leaves no language to translate into.
      const body = mailTranslationBody(input, session.userId, capabilities(session) ?? { languages: [] });
      const reply = await request(session, '/v1/mail-translation', {
        method: 'POST',
        body,
        timeoutMs: DEADLINE_MS,
        maxBytes: MAX_BYTES,
      });
      if (reply.ok) return readMailTranslationResult(reply.value, body.targetLanguage);
      // A passed deadline shows up as a `DOMException` named `TimeoutError`. It gets its own code;
      // other failures keep the one from the reply.
      const isLate = reply.problem instanceof DOMException && reply.problem.name === 'TimeoutError';
      throw mailTranslationError(isLate ? 'mail_translation_timeout' : reply.error);
    },
  } satisfies Partial<OperationTable>;
}
