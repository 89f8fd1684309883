import type { OperationTable } from '../../shared/bridge/operations.ts';
import {
  maxAddressBookImportContacts,
  normalizeAddressBookContactFields,
} from '../../shared/contacts/contact-fields.ts';
import type { ContactProvider, ContactProviderImportAttempt } from '../../shared/contacts/contact-import.ts';
import {
  type ContactProviderImportErrorCode,
  isContactProviderImportErrorCode,
  contactProviderImportError as providerError,
} from '../../shared/contacts/provider-import-error.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { isIdentifier, isSecretText } from '../../shared/text.ts';
import { parseProviderPage } from '../accounts/sign-in/provider-page.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { OpenAddress } from '../shell/desktop-shell.ts';
import { type ServiceRequest, unread } from '../sync/service/ask-service.ts';
import { createSessionRequests } from '../sync/service/session-requests.ts';
import type { SyncSession } from '../sync/session/sync-session.ts';

const TIMEOUT_MS = 15_000;
const MAX_SMALL_REPLY = 8_192;
const MAX_START_REPLY = 16_384;
const MAX_ATTEMPT_REPLY = 3 * 1024 * 1024;
const MAX_ADDRESS_LENGTH = 8_192;

/** The pages where the user allows the sync service to read contacts. No other address is opened. */
const CONSENT_PAGES: Record<ContactProvider, { origin: string; paths: string[] }> = {
  google: { origin: 'https://accounts.google.com', paths: ['/o/oauth2/v2/auth'] },
  microsoft: {
    origin: 'https://login.microsoftonline.com',
    paths: ['/consumers/oauth2/v2.0/authorize', '/common/oauth2/v2.0/authorize'],
  },
};
/** Codes that only this program may set, never the service. */
const OWN_CODES: readonly unknown[] = [
  'contacts_provider_session_expired',
  'contacts_provider_browser_unavailable',
] satisfies ContactProviderImportErrorCode[];

type Dependencies = Pick<ProfileStore, 'load'> & {
  origin: string;
  fetchImpl: typeof fetch;
  openExternal: OpenAddress;
};

/** Imports contacts from a mail provider through the sync service. They are shown for review, not added yet. */
export function createDesktopContactProviderImport(dependencies: Dependencies) {
  const { load, openExternal } = dependencies;
  const { isUsable, requireSession, requireSame, request } = createSessionRequests({
    ...dependencies,
    isServed: ({ userId }) => isIdentifier(userId),
    ownerChanged: () => providerError('contacts_provider_owner_changed'),
  });

  async function begin(syncOwner: unknown): Promise<SyncSession> {
    if (!isIdentifier(syncOwner)) throw providerError('contacts_provider_invalid');
    return requireSession(syncOwner);
  }

  async function ask(session: SyncSession, endpoint: string, options: Partial<ServiceRequest> = {}) {
    const reply = await request(session, `/v1/contacts/import${endpoint}`, {
      timeoutMs: TIMEOUT_MS,
      maxBytes: MAX_SMALL_REPLY,
      ...options,
    });
    if (reply.ok) return reply.value;
    const { status, error, problem } = reply;
    if (status === 401) throw providerError('contacts_provider_session_expired');
    // An older service has no import.
    if (status === 404 && endpoint === '/providers') return { providers: [] };
    if (isContactProviderImportErrorCode(error) && !OWN_CODES.includes(error)) throw providerError(error);
    throw status === 429 ? providerError('contacts_provider_rate_limited') : unavailable(problem);
  }

  const remove = (session: SyncSession, id: string) =>
    ask(session, `/attempts/${id}`, { method: 'DELETE', read: unread });
  /** If this fails, the service drops the attempt by itself after a while. */
  const removeLater = (session: SyncSession, id: string) => void remove(session, id).catch(() => {});

  async function openConsentPage(
    session: SyncSession,
    provider: ContactProvider,
    address: unknown,
  ): Promise<void> {
    const { origin: providerOrigin, paths } = CONSENT_PAGES[provider];
    const isShort = typeof address === 'string' && address.length <= MAX_ADDRESS_LENGTH;
    const url = isShort && parseProviderPage(address, providerOrigin, paths);
    if (!url) throw unavailable();
    await requireSame(session);
    try {
      await openExternal(url.href);
    } catch (cause) {
      await requireSame(session);
      throw providerError('contacts_provider_browser_unavailable', cause);
    }
    await requireSame(session);
  }

  return {
    async getAddressBookImportProviders() {
      const { sync } = await load();
      if (!isUsable(sync)) return { providers: [] };
      const { providers } = asRecord(await ask(sync, '/providers'));
      if (!Array.isArray(providers) || providers.length > 2 || !providers.every(isProvider)) {
        throw unavailable();
      }
      return { providers: [...new Set(providers)] };
    },

    async startAddressBookProviderImport(input) {
      const { syncOwner, provider } = asRecord(input);
      if (!isProvider(provider)) throw providerError('contacts_provider_invalid');
      const session = await begin(syncOwner);
      const body = { syncOwner: session.userId, provider };
      const options = { method: 'POST', body, maxBytes: MAX_START_REPLY } as const;
      const { id, expiresAt, authorizeUrl } = asRecord(await ask(session, '/start', options));
      if (!isSecretText(id) || !isCount(expiresAt) || expiresAt <= Date.now()) throw unavailable();
      try {
        await openConsentPage(session, provider, authorizeUrl);
      } catch (error) {
        removeLater(session, id);
        throw error;
      }
      return { id, expiresAt };
    },

    async getAddressBookProviderImport(input) {
      const { syncOwner, id } = asRecord(input);
      if (!isSecretText(id)) throw providerError('contacts_provider_invalid');
      const session = await begin(syncOwner);
      const attempt = readAttempt(await ask(session, `/attempts/${id}`, { maxBytes: MAX_ATTEMPT_REPLY }));
      if (attempt.status !== 'pending') removeLater(session, id);
      return attempt;
    },

    async cancelAddressBookProviderImport(input) {
      const { syncOwner, id } = asRecord(input);
      if (!isSecretText(id)) throw providerError('contacts_provider_invalid');
      await remove(await begin(syncOwner), id);
    },
  } satisfies Partial<OperationTable>;
}

const unavailable = (cause?: unknown) => providerError('contacts_provider_unavailable', cause);
const asRecord = (value: unknown): JsonRecord => (isRecord(value) ? value : {});
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;
const isProvider = (value: unknown): value is ContactProvider => value === 'google' || value === 'microsoft';

/** If one contact is invalid, the whole answer is refused. */
function readAttempt(reply: unknown): ContactProviderImportAttempt {
  const { status, preview } = asRecord(reply);
  if (status === 'pending' || status === 'denied' || status === 'expired') return { status };
  const { contacts, skipped, duplicates } = asRecord(preview);
  const isPreview =
    status === 'ready' &&
    Array.isArray(contacts) &&
    contacts.length <= maxAddressBookImportContacts &&
    isCount(skipped) &&
    isCount(duplicates);
  if (!isPreview) throw unavailable();
  try {
    return {
      status,
      preview: { contacts: contacts.map(normalizeAddressBookContactFields), skipped, duplicates },
    };
  } catch (cause) {
    throw providerError('contacts_provider_unavailable', cause);
  }
}
