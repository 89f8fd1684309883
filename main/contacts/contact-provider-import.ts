import type { OperationTable } from '../../shared/bridge/operations.ts';
import {
  maxAddressBookImportContacts,
  normalizeAddressBookContactFields,
} from '../../shared/contacts/contact-fields.ts';
import {
  type ContactProviderImportErrorCode,
  isContactProviderImportErrorCode,
  contactProviderImportError as providerError,
} from '../../shared/contacts/provider-import-error.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import type { ContactProvider, ContactProviderImportAttempt } from '../../shared/sync/address-book.ts';
import { isIdentifier, isSecretText } from '../../shared/text.ts';
import { parseProviderPage } from '../accounts/sign-in/provider-page.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { OpenAddress } from '../shell/desktop-shell.ts';
import { readLimited } from '../sync/read-limited.ts';
import { isExpired } from '../sync/session-keeper.ts';
import { validateSyncOrigin } from '../sync/sync-origin.ts';

const TIMEOUT_MS = 15_000;
const MAX_SMALL_REPLY = 8_192;
const MAX_START_REPLY = 16_384;
const MAX_ATTEMPT_REPLY = 3 * 1024 * 1024;
const MAX_ADDRESS_LENGTH = 8_192;

/** Where the user lets the sync service read the contacts. */
const CONSENT_PAGES: Record<ContactProvider, { origin: string; paths: string[] }> = {
  google: { origin: 'https://accounts.google.com', paths: ['/o/oauth2/v2/auth'] },
  microsoft: {
    origin: 'https://login.microsoftonline.com',
    paths: ['/consumers/oauth2/v2.0/authorize', '/common/oauth2/v2.0/authorize'],
  },
};
/** Codes of this program that the service has no say in. */
const OWN_CODES: readonly unknown[] = [
  'contacts_provider_session_expired',
  'contacts_provider_browser_unavailable',
] satisfies ContactProviderImportErrorCode[];

type Scope = { userId: string; token: string };
type Request = { method?: 'GET' | 'POST' | 'DELETE'; body?: object; maxBytes?: number };
type Dependencies = Pick<ProfileStore, 'load'> & {
  origin: string;
  fetchImpl: typeof fetch;
  openExternal: OpenAddress;
};

/** Has the sync service fetch the contacts that someone keeps at a mail provider. They are only shown, not yet added. */
export function createDesktopContactProviderImport(dependencies: Dependencies) {
  const { load, fetchImpl, openExternal } = dependencies;
  const origin = validateSyncOrigin(dependencies.origin);

  async function usableScope(): Promise<Scope | undefined> {
    const { sync = {} } = await load();
    const { serverUrl, credentialVersion, legacyCopy, userId, token } = sync;
    const isUsable = serverUrl === origin && credentialVersion === 2 && !legacyCopy && !isExpired(sync);
    return isUsable && isIdentifier(userId) && isSecretText(token) ? { userId, token } : undefined;
  }

  async function requestScope(syncOwner: unknown): Promise<Scope> {
    if (!isIdentifier(syncOwner)) throw providerError('contacts_provider_invalid');
    const scope = await usableScope();
    if (scope?.userId !== syncOwner) throw providerError('contacts_provider_owner_changed');
    return scope;
  }

  async function assertSession({ userId, token }: Scope): Promise<void> {
    const now = await usableScope();
    if (now?.userId !== userId || now.token !== token) throw providerError('contacts_provider_owner_changed');
  }

  async function request(scope: Scope, endpoint: string, options: Request = {}): Promise<unknown> {
    const { method = 'GET', body, maxBytes = MAX_SMALL_REPLY } = options;
    await assertSession(scope);
    const deadline = AbortSignal.timeout(TIMEOUT_MS);
    const response = await fetchImpl(`${origin}/v1/contacts/import${endpoint}`, {
      method,
      headers: {
        Authorization: `Bearer ${scope.token}`,
        ...(body && { 'Content-Type': 'application/json' }),
      },
      ...(body && { body: JSON.stringify(body) }),
      redirect: 'error',
      credentials: 'omit',
      cache: 'no-store',
      signal: deadline,
    }).catch(async (cause: unknown) => {
      await assertSession(scope);
      throw providerError('contacts_provider_unavailable', cause);
    });
    try {
      await assertSession(scope);
      const { ok, status } = response;
      if (response.redirected) throw unavailable();
      if (status === 401) throw providerError('contacts_provider_session_expired');
      // An older service imports from nowhere.
      if (status === 404 && endpoint === '/providers') return { providers: [] };
      if (ok && method === 'DELETE') return undefined;
      const reply = await readLimited(response, ok ? maxBytes : MAX_SMALL_REPLY).catch(() => undefined);
      await assertSession(scope);
      if (deadline.aborted) throw unavailable();
      if (!ok) throw refusal(status, reply);
      return reply;
    } finally {
      if (!response.bodyUsed) await response.body?.cancel().catch(() => {});
    }
  }

  const remove = (scope: Scope, id: string) => request(scope, `/attempts/${id}`, { method: 'DELETE' });
  /** The service forgets an attempt by itself after a while. */
  const removeLater = (scope: Scope, id: string) => void remove(scope, id).catch(() => {});

  async function openConsentPage(scope: Scope, provider: ContactProvider, address: unknown): Promise<void> {
    const { origin: providerOrigin, paths } = CONSENT_PAGES[provider];
    const isShort = typeof address === 'string' && address.length <= MAX_ADDRESS_LENGTH;
    const url = isShort && parseProviderPage(address, providerOrigin, paths);
    if (!url) throw unavailable();
    await assertSession(scope);
    try {
      await openExternal(url.href);
    } catch (cause) {
      await assertSession(scope);
      throw providerError('contacts_provider_browser_unavailable', cause);
    }
    await assertSession(scope);
  }

  return {
    async getAddressBookImportProviders() {
      const scope = await usableScope();
      if (!scope) return { providers: [] };
      const { providers } = asRecord(await request(scope, '/providers'));
      if (!Array.isArray(providers) || providers.length > 2 || !providers.every(isProvider)) {
        throw unavailable();
      }
      return { providers: [...new Set(providers)] };
    },

    async startAddressBookProviderImport(input) {
      const { syncOwner, provider } = asRecord(input);
      if (!isProvider(provider)) throw providerError('contacts_provider_invalid');
      const scope = await requestScope(syncOwner);
      const body = { syncOwner: scope.userId, provider };
      const options: Request = { method: 'POST', body, maxBytes: MAX_START_REPLY };
      const { id, expiresAt, authorizeUrl } = asRecord(await request(scope, '/start', options));
      if (!isSecretText(id) || !isCount(expiresAt) || expiresAt <= Date.now()) throw unavailable();
      try {
        await openConsentPage(scope, provider, authorizeUrl);
      } catch (error) {
        removeLater(scope, id);
        throw error;
      }
      return { id, expiresAt };
    },

    async getAddressBookProviderImport(input) {
      const { syncOwner, id } = asRecord(input);
      if (!isSecretText(id)) throw providerError('contacts_provider_invalid');
      const scope = await requestScope(syncOwner);
      const attempt = readAttempt(await request(scope, `/attempts/${id}`, { maxBytes: MAX_ATTEMPT_REPLY }));
      if (attempt.status !== 'pending') removeLater(scope, id);
      return attempt;
    },

    async cancelAddressBookProviderImport(input) {
      const { syncOwner, id } = asRecord(input);
      if (!isSecretText(id)) throw providerError('contacts_provider_invalid');
      await remove(await requestScope(syncOwner), id);
    },
  } satisfies OperationTable;
}

const unavailable = () => providerError('contacts_provider_unavailable');
const asRecord = (value: unknown): JsonRecord => (isRecord(value) ? value : {});
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;
const isProvider = (value: unknown): value is ContactProvider => value === 'google' || value === 'microsoft';

function refusal(status: number, reply: unknown): Error {
  const { error } = asRecord(reply);
  if (isContactProviderImportErrorCode(error) && !OWN_CODES.includes(error)) return providerError(error);
  return status === 429 ? providerError('contacts_provider_rate_limited') : unavailable();
}

/** One contact that the address book could not take makes the whole reply doubtful. */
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
