import type { BrowserSignInProvider } from '../../../shared/accounts/presets.ts';
import { isRecord, unlessRefused } from '../../../shared/records.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { mailOAuthConfiguration } from '../sign-in-servers.ts';
import { isClientSecret, isGoogleClientId } from './google-client.ts';
import type { MailOAuthEnvironment } from './sign-in-environment.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** Written by earlier versions, so its form has to be checked. */
    googleOAuthClient?: unknown;
    mailOAuthClients?: unknown;
  }
}

/** A client registered with Google or Yandex. Only Yandex accepts a client without a secret. */
export type MailOAuthClient = { clientId: string; clientSecret?: string };

const PREFIXES: Record<BrowserSignInProvider, string> = { gmail: 'VELMORA_GMAIL', yandex: 'VELMORA_YANDEX' };

/**
 * The client for a sign-in or a refresh; with `wantedId`, only a client with exactly this id. The order: a configured
 * client with a secret, a saved one, a configured one without a secret.
 */
export function configuredClient(
  profile: ProfileDocument,
  provider: BrowserSignInProvider,
  environment: MailOAuthEnvironment,
  wantedId?: string,
): MailOAuthClient | undefined {
  const configured = configuredMailOAuth(provider, environment);
  const fits = (client: MailOAuthClient | undefined) =>
    client && (wantedId === undefined || client.clientId === wantedId) ? client : undefined;
  const own = fits(configured);
  if (own?.clientSecret) return own;

  const preferredId = wantedId ?? configured?.clientId;
  const saved = savedClients(profile, provider).find(
    ({ clientId }) => preferredId === undefined || clientId === preferredId,
  );
  return saved ?? own ?? (provider === 'gmail' ? fits(olderGoogleClient(profile)) : undefined);
}

/** The ids of the Google clients that this profile's mailboxes use or could use. */
export function usedGmailClientIds(profile: ProfileDocument): string[] {
  const clients = [profile.googleOAuthClient, ...savedClients(profile, 'gmail')];
  const accounts = profile.accounts.filter(({ provider }) => provider === 'gmail');
  return [...clients, ...accounts.map(({ oauth }) => oauth)].filter(isClient).map(({ clientId }) => clientId);
}

function configuredMailOAuth(
  provider: BrowserSignInProvider,
  environment: MailOAuthEnvironment,
): MailOAuthClient | undefined {
  const clientId = environment[`${PREFIXES[provider]}_CLIENT_ID`];
  const clientSecret = environment[`${PREFIXES[provider]}_CLIENT_SECRET`];
  return provider === 'yandex' && !clientSecret?.trim()
    ? checkedId(provider, clientId)
    : clientConfiguration(provider, { clientId, clientSecret });
}

function savedClients(profile: ProfileDocument, provider: BrowserSignInProvider): MailOAuthClient[] {
  const clients = isRecord(profile.mailOAuthClients) ? profile.mailOAuthClients[provider] : undefined;
  return Array.isArray(clients) ? clients.filter(isClient) : [];
}

function isClient(value: unknown): value is MailOAuthClient {
  return isRecord(value) && typeof value.clientId === 'string';
}

function olderGoogleClient({ googleOAuthClient }: ProfileDocument): MailOAuthClient | undefined {
  if (!isRecord(googleOAuthClient)) return undefined;
  const client = clientConfiguration('gmail', googleOAuthClient);
  return isGoogleClientId(client?.clientId) ? client : undefined;
}

function clientConfiguration(
  provider: BrowserSignInProvider,
  source: { clientId?: unknown; clientSecret?: unknown },
): MailOAuthClient | undefined {
  const client = checkedId(provider, source.clientId);
  const clientSecret = typeof source.clientSecret === 'string' ? source.clientSecret.trim() : undefined;
  return client && isClientSecret(clientSecret) ? { ...client, clientSecret } : undefined;
}

function checkedId(provider: BrowserSignInProvider, clientId: unknown): { clientId: string } | undefined {
  return unlessRefused(() => mailOAuthConfiguration(provider, { clientId }));
}
