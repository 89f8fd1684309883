import type { MailAccount, PersonalImapServers } from '../../shared/accounts/account.ts';
import {
  areServersOf,
  type BrowserSignInProvider,
  hasBrowserSignIn,
  type MailProviderKey,
  PRESET_PROVIDERS,
  PRESETS,
} from '../../shared/accounts/presets.ts';
import { personalImapServers } from '../accounts/mail-servers.ts';
import { sameJson } from '../kit/input/json-document.ts';

/** The provider family. A mailbox may change its sign-in method only within it. */
export function mailMethodProvider(
  provider: MailProviderKey,
  servers?: PersonalImapServers,
): BrowserSignInProvider | undefined {
  if (hasBrowserSignIn(provider)) return provider;
  return provider === 'custom' ? providerForPersonalImap(servers) : undefined;
}

function providerForPersonalImap(
  servers: PersonalImapServers | undefined,
): BrowserSignInProvider | undefined {
  if (!servers) return undefined;
  return PRESET_PROVIDERS.filter(hasBrowserSignIn).find((provider) => areServersOf(provider, servers));
}

/** The servers of a password account, if the service can use them. */
export function savedPersonalServers({ imap, smtp }: MailAccount): PersonalImapServers | undefined {
  const isUsable =
    imap?.port === 993 &&
    imap.secure &&
    smtp !== undefined &&
    ((smtp.port === 465 && smtp.secure) || (smtp.port === 587 && !smtp.secure));
  if (!isUsable) return undefined;
  try {
    return personalImapServers({ imapHost: imap.host, smtpHost: smtp.host, smtpPort: smtp.port });
  } catch {
    return undefined;
  }
}

/** Whether the account of a preset provider signs in with an app password. */
export function isPresetAppPassword(account: MailAccount): boolean {
  const { provider, oauth, cloudConnection, password } = account;
  if (oauth || cloudConnection || !password) return false;
  if (hasBrowserSignIn(provider)) return providerForPersonalImap(savedPersonalServers(account)) === provider;
  return provider !== 'custom' && PRESETS[provider].takesPassword;
}

export function matchesPersonalImap(
  account: MailAccount | undefined,
  servers: PersonalImapServers | undefined,
): boolean {
  return Boolean(account && servers && sameJson(savedPersonalServers(account), servers));
}
