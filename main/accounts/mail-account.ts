/*
 * Turns an unknown value into one of three kinds of account and derives the reduced forms used
 * elsewhere. `validateAccount` reads the identity first, then chooses managed mailbox, OAuth or
 * password by the fields present, and builds a new object from checked values, so unknown keys
 * don't survive. `publicAccount` repeats that validation before it removes secrets, while
 * `withoutAccountGrant`, `chosenLook` and `withLookOf` take an account that has already passed it.
 * A grant lives in one place: tokens in the account, or a connection to the sync service, not
 * both.
 */
import { randomUUID } from 'node:crypto';
import type {
  CloudConnection,
  MailAccount,
  MailOAuth,
  ManagedImapAccount,
  OAuthAccount,
  PasswordAccount,
  PublicCloudConnection,
  PublicMailAccount,
} from '../../shared/accounts/account.ts';
import { normalizeBadge } from '../../shared/accounts/badge.ts';
import {
  hasBrowserSignIn,
  type MailProviderKey,
  type MailServers,
  PRESETS,
  providerKey,
} from '../../shared/accounts/presets.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { isIdentifier, matches } from '../../shared/text.ts';
import { cleanString, email, fail } from '../kit/input/mail-input.ts';
import { INVALID_CONNECTION, validateCloudConnection } from './cloud-connection.ts';
import { serverConfig } from './mail-servers.ts';
import {
  mailOAuthConfiguration,
  mailOAuthServers,
  microsoftConfiguration,
  microsoftServers,
  tokenValue,
} from './sign-in-servers.ts';

type Identity = Pick<MailAccount, 'id' | 'provider' | 'email' | 'displayName' | 'emoji' | 'color'>;

/** Checks and normalises an account. Used whenever one is read or stored. */
export function validateAccount(input: unknown): MailAccount {
  if (!isRecord(input)) return fail('Некорректный почтовый аккаунт');
  const identity = accountIdentity(input);
  // Must come before the `oauth` test, so that a custom account with both a connection and `oauth`
  // is refused by `managedAccount`. For other providers a connection counts only together with
  // `oauth`; `passwordAccount` ignores it.
  if (identity.provider === 'custom' && isGiven(input.cloudConnection)) {
    return managedAccount(identity, input);
  }
  return isGiven(input.oauth) ? oauthAccount(identity, input) : passwordAccount(identity, input);
}

/** The account without its secrets, for the page. */
export function publicAccount(input: unknown): PublicMailAccount {
  const account = validateAccount(input);
  // What remains in `identity` is shown to the page as it is. A new secret field in the account
  // must therefore be named here, or it would be passed on.
  const { username, password, oauth, cloudConnection, imap, smtp, ...identity } = account;
  const view: PublicMailAccount = { ...identity, ...(imap && { imap }), ...(smtp && { smtp }) };
  if (cloudConnection) {
    return { ...view, cloudConnection: publicConnection(account.provider, cloudConnection, oauth) };
  }
  if (!oauth) return view;
  const authType = mailOAuthType(account.provider);
  if (authType) {
    // A refresh token is enough, because new access tokens can be obtained with it. Without one,
    // the account works until its access token expires.
    return { ...view, authType, authRequired: !oauth.refreshToken && !hasFreshAccessToken(oauth) };
  }
  return { ...view, oauth: { ...microsoftConfiguration(oauth), needsAuthorization: !oauth.refreshToken } };
}

/**
 * The account without its tokens and its sync service connection, for comparing accounts and for other devices. A
 * refreshed token is therefore not a change.
 */
export function withoutAccountGrant(account: MailAccount): MailAccount {
  if (!account.oauth) return account;
  const { cloudConnection, ...kept } = account;
  const { refreshToken, accessToken, accessTokenExpiresAt, ...configuration } = account.oauth;
  return { ...kept, oauth: configuration };
}

export type MailboxLook = Partial<Pick<MailAccount, 'displayName' | 'emoji' | 'color'>>;

/** The name, emoji and color chosen by the user. A name that only repeats the address isn't a chosen one. */
export function chosenLook({ email: address, displayName, emoji, color }: MailAccount): MailboxLook {
  const isNamed = displayName !== localPart(address);
  return { ...(isNamed && { displayName }), ...(emoji && { emoji }), ...(color && { color }) };
}

/** The account with another name, emoji and color. */
export function withLookOf(account: MailAccount, look: MailboxLook): MailAccount {
  const { emoji: _emoji, color: _color, ...kept } = account;
  // A look replaces the old one completely: a missing emoji or color removes the present one. A
  // missing name becomes this account's own default, so an unnamed look taken from `anna@…` gives
  // `boris` on `boris@…`.
  const { displayName = localPart(account.email), emoji, color } = look;
  return { ...kept, displayName, ...(emoji && { emoji }), ...(color && { color }) };
}

/** Defined for providers whose accounts sign in through the browser with this program's own client. */
export function mailOAuthType(provider: MailProviderKey): PublicMailAccount['authType'] {
  return hasBrowserSignIn(provider) ? `${provider}-oauth` : undefined;
}

function accountIdentity(input: JsonRecord): Identity {
  const provider = providerKey(input.provider);
  const address = email(input.email);
  // An input without an id gets a different one at each validation, so a caller has to keep the
  // result, not the input. Null doesn't count as missing here.
  const id = input.id === undefined ? randomUUID() : cleanString(input.id, 'id', 128);
  if (!isIdentifier(id)) return fail('Некорректный идентификатор аккаунта');
  const displayName = cleanString(input.displayName ?? localPart(address), 'displayName', 120);
  return { id, provider, email: address, displayName, ...normalizeBadge(input) };
}

function managedAccount(identity: Identity, input: JsonRecord): ManagedImapAccount {
  const { oauth, password, username, imap, smtp } = input;
  // The service holds the login and the servers, so local ones would contradict the connection.
  // Null counts as not given.
  if ([oauth, password, username, imap, smtp].some(isGiven)) return fail(INVALID_CONNECTION);
  return { ...identity, cloudConnection: validateCloudConnection(input.cloudConnection, true) };
}

function oauthAccount(identity: Identity, input: JsonRecord): OAuthAccount {
  // A value that isn't an object is treated as empty settings, which leaves the decision to the
  // checks in `signIn`.
  const source = isRecord(input.oauth) ? input.oauth : {};
  const { configuration, servers } = signIn(identity.provider, source);
  // The login is the address and the servers follow from the provider; `username`, `password`,
  // `imap` and `smtp` of the input are not read.
  const login = { username: identity.email, ...servers };
  if (!isGiven(input.cloudConnection)) {
    return { ...identity, ...login, oauth: { ...configuration, ...grant(identity.provider, source) } };
  }
  // Compares two yes-or-no answers: `personal` with `consumers` fits, and so does neither of them.
  // `personal` with `common` gives true against false and is refused.
  const tenantFits =
    identity.provider !== 'outlook' ||
    (configuration.mailbox === 'personal') === (configuration.tenant === 'consumers');
  // With a connection the service holds the grant, so a token here would be a second one.
  if (!tenantFits || isGiven(source.refreshToken) || isGiven(source.accessToken)) {
    return fail(INVALID_CONNECTION);
  }
  const cloudConnection = validateCloudConnection(input.cloudConnection);
  return { ...identity, ...login, oauth: configuration, cloudConnection };
}

function signIn(
  provider: MailProviderKey,
  source: JsonRecord,
): { configuration: MailOAuth; servers: MailServers } {
  if (provider === 'outlook') {
    const configuration = microsoftConfiguration(source);
    return { configuration, servers: microsoftServers(configuration) };
  }
  if (hasBrowserSignIn(provider)) {
    return {
      configuration: mailOAuthConfiguration(provider, source),
      servers: mailOAuthServers(provider),
    };
  }
  return fail('Для этого почтового сервиса вход через OAuth недоступен.');
}

/** Reads the refresh token. A Yandex client without a secret has an access token with its expiry instead. */
function grant(provider: MailProviderKey, source: JsonRecord): Partial<MailOAuth> {
  const { refreshToken, accessToken, accessTokenExpiresAt } = source;
  const invalid = 'Недействительный токен почтового аккаунта.';
  if (refreshToken !== undefined && !tokenValue(refreshToken)) return fail(invalid);
  if (accessToken === undefined && accessTokenExpiresAt === undefined) {
    return refreshToken === undefined ? {} : { refreshToken };
  }
  const lasts = typeof accessTokenExpiresAt === 'number' && Number.isSafeInteger(accessTokenExpiresAt);
  // An access token can't accompany a refresh token, and a missing expiry fails as well because
  // `lasts` is then false.
  if (provider !== 'yandex' || refreshToken !== undefined || !tokenValue(accessToken)) return fail(invalid);
  // An expiry in the past is accepted, so an expired account can still be loaded.
  // `hasFreshAccessToken` judges the time.
  return lasts && accessTokenExpiresAt > 0 ? { accessToken, accessTokenExpiresAt } : fail(invalid);
}

function passwordAccount(identity: Identity, input: JsonRecord): PasswordAccount {
  const { password } = input;
  // Checked by pattern and not with `cleanString`, so that spaces at either end stay part of the
  // password.
  if (!matches(password, /^[^\0]{1,4096}$/)) {
    return fail('Введите пароль приложения почтового сервиса');
  }
  // `||` instead of `??`, so that an empty login also gets the default.
  const username = cleanString(input.username || defaultUsername(identity), 'username', 320);
  // A custom provider has no preset, so missing settings reach `serverConfig` as undefined and are
  // refused there.
  const preset = identity.provider === 'custom' ? undefined : PRESETS[identity.provider];
  const imap = serverConfig(input.imap ?? preset?.imap, 'imap');
  const smtp = serverConfig(input.smtp ?? preset?.smtp, 'smtp');
  return { ...identity, username, password, imap, smtp };
}

function defaultUsername({ provider, email: address }: Identity): string {
  const isShort = provider === 'yandex' && address.toLowerCase().endsWith('@yandex.ru');
  return isShort ? localPart(address) : address;
}

function localPart(address: string): string {
  // Needs an address with an `@`. Without one `indexOf` gives -1, and the slice would merely cut
  // off the last character.
  return address.slice(0, address.indexOf('@'));
}

function publicConnection(
  provider: MailProviderKey,
  connection: CloudConnection,
  oauth: MailOAuth | undefined,
): PublicCloudConnection {
  // `ownerId` and `archiveMailboxId` are not taken out here, which keeps them from the page.
  const { id, status, revision, methodEpoch, methodSwitch, imapServers } = connection;
  // The tests against undefined matter: a `methodEpoch` of 0 is a real value and must be shown,
  // together with the revision.
  return {
    id,
    status,
    ...((provider === 'gmail' || methodEpoch !== undefined) && { revision }),
    ...(methodEpoch !== undefined && { methodEpoch }),
    ...(methodSwitch && { methodSwitch }),
    ...(imapServers && { imapServers }),
    ...(provider === 'outlook' && oauth?.mailbox && { mailbox: oauth.mailbox }),
  };
}

function hasFreshAccessToken({ accessToken, accessTokenExpiresAt = 0 }: MailOAuth): boolean {
  // A missing expiry counts as 0 and thus as expired, as does one equal to the present moment.
  return accessToken !== undefined && accessTokenExpiresAt > Date.now();
}

function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null;
}
