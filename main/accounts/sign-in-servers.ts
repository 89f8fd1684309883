/*
 * Supplies the mail servers and the checked client settings for mailboxes that sign in with OAuth.
 * One pair of functions serves the providers with a browser sign-in preset, the other serves
 * Microsoft. Client settings are trimmed and checked, and a `UserError` tells the user what to
 * correct. Servers are handed out as clones, so a caller can change them without altering the
 * shared presets.
 */
import type { MailOAuthConfiguration, MicrosoftConfiguration } from '../../shared/accounts/account.ts';
import {
  type BrowserSignInProvider,
  hasBrowserSignIn,
  type MailServers,
  PRESETS,
  presetOf,
  type ServerConfig,
} from '../../shared/accounts/presets.ts';
import type { JsonRecord } from '../../shared/records.ts';
import { isLowerCaseUuid, matches } from '../../shared/text.ts';
import { UserError } from '../../shared/user-error.ts';

const PERSONAL_OUTLOOK_SMTP: ServerConfig = { host: 'smtp-mail.outlook.com', port: 587, secure: false };

/** Checks an access token, refresh token, authorization code or client secret. */
export function tokenValue(value: unknown): value is string {
  // The pattern admits printable ASCII without spaces, so a line break inside a token fails it.
  return matches(value, /^[\x21-\x7e]{1,32768}$/);
}

export function mailOAuthServers(provider: BrowserSignInProvider): MailServers {
  requireBrowserSignIn(provider);
  // Accounts from all countries sign in through the browser.
  const { imap, smtp, international = { imap, smtp } } = presetOf(provider);
  return structuredClone(international);
}

export function mailOAuthConfiguration(
  provider: BrowserSignInProvider,
  { clientId }: { clientId?: unknown },
): Pick<MailOAuthConfiguration, 'clientId'> {
  requireBrowserSignIn(provider);
  const id = typeof clientId === 'string' ? clientId.trim() : '';
  // Accepts 1 to 256 letters, digits, underscores, dots and hyphens. Spaces at the ends are
  // already trimmed, but one inside the id is refused.
  if (!/^[\w.-]{1,256}$/.test(id)) {
    throw new UserError(`Недействительный Client ID для ${PRESETS[provider].signInPage}.`);
  }
  return { clientId: id };
}

export function microsoftServers({ mailbox }: Pick<MicrosoftConfiguration, 'mailbox'>): MailServers {
  const { imap, smtp } = PRESETS.outlook;
  // Only SMTP depends on the mailbox type; IMAP is the same for personal and work accounts.
  return structuredClone({ imap, smtp: mailbox === 'personal' ? PERSONAL_OUTLOOK_SMTP : smtp });
}

export function microsoftConfiguration(source: JsonRecord | MicrosoftConfiguration): MicrosoftConfiguration {
  const clientId = lowerCased(source.clientId);
  if (!isLowerCaseUuid(clientId)) {
    throw new UserError('Укажите Application (client) ID из регистрации Microsoft Entra.');
  }
  const tenant = lowerCased(source.tenant) || 'common';
  // Accepts one of three names or a directory's UUID. The value is already in lower case, so
  // "Organizations" passes too.
  if (!['common', 'organizations', 'consumers'].includes(tenant) && !isLowerCaseUuid(tenant)) {
    throw new UserError('Укажите Directory (tenant) ID из регистрации Microsoft Entra.');
  }
  if (source.mailbox !== 'personal' && source.mailbox !== 'work') {
    throw new UserError('Выберите тип почтового аккаунта Microsoft.');
  }
  // Copies just these fields, because the source may be a whole operation input whose other
  // properties don't belong in the account.
  return { clientId, tenant, mailbox: source.mailbox };
}

function lowerCased(value: unknown): string {
  return typeof value === 'string' ? value.trim().toLowerCase() : '';
}

export function requireBrowserSignIn(provider: unknown): asserts provider is BrowserSignInProvider {
  if (!hasBrowserSignIn(provider)) {
    throw new UserError('Выберите Gmail или Яндекс Почту для входа через браузер.');
  }
}
