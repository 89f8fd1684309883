import { type BrowserSignInProvider, PRESETS } from '../../../shared/accounts/presets.ts';
import { isRecord } from '../../../shared/records.ts';
import { requireBrowserSignIn } from '../sign-in-servers.ts';
import type { BrowserCodeSettings } from './browser-code.ts';

export type OAuthProviderSettings = BrowserCodeSettings & {
  tokenUrl: string;
  /** The scope needed for mail. A token reply that lists fewer scopes is refused. */
  scope: string;
  /** Additional scope for reading the address of a new account. */
  emailScope: string;
  profileUrl: string;
  profileAuth: 'Bearer' | 'OAuth';
  profileEmail: (profile: unknown) => unknown;
  /** Whether the code exchange must repeat the redirect address. */
  exchangeRedirect: boolean;
};

const PROVIDERS: Record<BrowserSignInProvider, OAuthProviderSettings> = {
  gmail: {
    name: PRESETS.gmail.signInPage,
    authorizeUrl: 'https://accounts.google.com/o/oauth2/v2/auth',
    tokenUrl: 'https://oauth2.googleapis.com/token',
    scope: 'https://mail.google.com/',
    emailScope: 'https://www.googleapis.com/auth/userinfo.email',
    profileUrl: 'https://www.googleapis.com/oauth2/v2/userinfo',
    profileAuth: 'Bearer',
    profileEmail: (profile) =>
      isRecord(profile) && profile.verified_email === true ? profile.email : undefined,
    port: 0,
    path: '/',
    authorizeParams: { access_type: 'offline', prompt: 'consent select_account' },
    exchangeRedirect: true,
  },
  yandex: {
    name: PRESETS.yandex.signInPage,
    authorizeUrl: 'https://oauth.yandex.ru/authorize',
    tokenUrl: 'https://oauth.yandex.ru/token',
    scope: 'mail:imap_full mail:smtp',
    emailScope: 'login:email',
    profileUrl: 'https://login.yandex.ru/info?format=json',
    profileAuth: 'OAuth',
    profileEmail: (profile) => (isRecord(profile) ? profile.default_email : undefined),
    // A Yandex client is registered with one fixed redirect address.
    port: 17381,
    path: '/velmora-oauth',
    authorizeParams: { force_confirm: 'yes' },
    exchangeRedirect: false,
  },
};

export function mailOAuthProvider(provider: string): OAuthProviderSettings {
  requireBrowserSignIn(provider);
  return PROVIDERS[provider];
}
