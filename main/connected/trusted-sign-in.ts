import { parseProviderPage } from '../accounts/sign-in/provider-page.ts';
import { SYNC_ORIGIN } from '../sync/service/sync-origin.ts';
import { CONNECTIONS_PATH } from './cloud-mail-client.ts';
import { invalidResponse } from './cloud-mail-errors.ts';
import type { BrowserProvider } from './discovery.ts';

const SIGN_IN_PAGES: Readonly<Record<BrowserProvider, { origin: string; path: string }>> = {
  outlook: { origin: 'https://login.microsoftonline.com', path: '/consumers/oauth2/v2.0/authorize' },
  yandex: { origin: 'https://oauth.yandex.ru', path: '/authorize' },
  gmail: { origin: 'https://accounts.google.com', path: '/o/oauth2/v2/auth' },
};
const WORK_PATH = '/organizations/oauth2/v2.0/authorize';

export const isBrowserProvider = (value: string): value is BrowserProvider =>
  Object.hasOwn(SIGN_IN_PAGES, value);

/** Checks that the address is the provider's own sign-in page and redirects only to the sync service. */
export function trustedAuthorizeUrl(
  address: unknown,
  provider: BrowserProvider,
  mailbox: 'personal' | 'work' | undefined,
  syncOrigin: string,
): string {
  const { origin, path } = SIGN_IN_PAGES[provider];
  const url = parseProviderPage(address, origin, [mailbox === 'work' ? WORK_PATH : path]);
  const redirects = url?.searchParams.getAll('redirect_uri') ?? [];
  const callback = `${syncOrigin}${CONNECTIONS_PATH}/${provider}/callback`;
  const leadsBack =
    (syncOrigin === SYNC_ORIGIN && redirects.length === 0) ||
    (redirects.length === 1 && redirects[0] === callback);
  if (!url || !leadsBack) throw invalidResponse();
  return url.href;
}
