import type {
  BrowserSignInProvider,
  MailAccount,
  MailProviderKey,
  PersonalImapServers,
} from '../../shared/accounts/account.ts';
import { PRESETS } from '../../shared/accounts/presets.ts';
import { personalImapServers } from '../accounts/mail-servers.ts';
import { YANDEX_IMAP_HOSTS } from '../accounts/yandex-login.ts';
import { sameJson } from '../kit/input/json-document.ts';

const YANDEX_SMTP_HOSTS = ['smtp.yandex.ru', 'smtp.yandex.com'];

/** The provider family. A mailbox may change its sign-in method only within it. */
export function mailMethodProvider(
  provider: MailProviderKey,
  servers?: PersonalImapServers,
): BrowserSignInProvider | undefined {
  if (provider === 'gmail' || provider === 'yandex') return provider;
  return provider === 'custom' ? providerForPersonalImap(servers) : undefined;
}

export function providerForPersonalImap(
  servers: PersonalImapServers | undefined,
): BrowserSignInProvider | undefined {
  if (!servers) return undefined;
  const { imapHost, smtpHost } = servers;
  const { gmail } = PRESETS;
  if (imapHost === gmail.imap.host && smtpHost === gmail.smtp.host) return 'gmail';
  const isYandex = YANDEX_IMAP_HOSTS.some(
    (host, index) => imapHost === host && smtpHost === YANDEX_SMTP_HOSTS[index],
  );
  return isYandex ? 'yandex' : undefined;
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
  if (provider === 'mailru' || provider === 'icloud') return true;
  return (
    (provider === 'gmail' || provider === 'yandex') &&
    providerForPersonalImap(savedPersonalServers(account)) === provider
  );
}

export function matchesPersonalImap(
  account: MailAccount | undefined,
  servers: PersonalImapServers | undefined,
): boolean {
  return Boolean(account && servers && sameJson(savedPersonalServers(account), servers));
}
