import type {
  BrowserSignInProvider,
  MailProviderKey,
  MicrosoftConfiguration,
  PersonalImapServers,
  PresetProvider,
} from '../../shared/accounts/account.ts';
import { PRESETS } from '../../shared/accounts/presets.ts';
import type { LoginOptions } from './mail-servers.ts';

export const PROVIDER_GRID: readonly { id: MailProviderKey; name: string; mark: string; color: string }[] = [
  { id: 'yandex', name: 'Яндекс', mark: 'Я', color: '#d64040' },
  { id: 'gmail', name: 'Gmail', mark: 'G', color: '#4074c8' },
  { id: 'mailru', name: 'Mail.ru', mark: '@', color: '#236ac7' },
  { id: 'icloud', name: 'iCloud', mark: 'i', color: '#438bb7' },
  { id: 'outlook', name: 'Outlook', mark: 'O', color: '#2768ac' },
  { id: 'custom', name: 'Другая почта', mark: '+', color: '#6b7485' },
];

export const BROWSER_SIGNIN_NAMES: Readonly<Record<BrowserSignInProvider, string>> = {
  gmail: 'Google',
  yandex: 'Яндекс',
};

export type ProviderPreset = {
  provider: 'yandex' | 'gmail' | 'mailru' | 'icloud';
  servers: PersonalImapServers;
};

/** Providers with known servers, for which a password is enough. */
const PROVIDER_PRESETS = (['yandex', 'gmail', 'mailru', 'icloud'] as const).map(
  (provider): ProviderPreset => {
    const { imap, smtp } = PRESETS[provider];
    return {
      provider,
      servers: { imapHost: imap.host, smtpHost: smtp.host, smtpPort: smtp.secure ? 465 : 587 },
    };
  },
);

export function findProviderPreset(provider: MailProviderKey): ProviderPreset | undefined {
  return PROVIDER_PRESETS.find((preset) => preset.provider === provider);
}

const YANDEX_INTERNATIONAL = { imapHost: 'imap.yandex.com', smtpHost: 'smtp.yandex.com' };

export function matchProviderPreset(servers: PersonalImapServers): ProviderPreset | undefined {
  return PROVIDER_PRESETS.find(({ provider, servers: own }) => {
    const hosts = provider === 'yandex' ? [own, YANDEX_INTERNATIONAL] : [own];
    const takesStartTls = provider === 'yandex' || provider === 'gmail';
    return (
      hosts.some(
        ({ imapHost, smtpHost }) => imapHost === servers.imapHost && smtpHost === servers.smtpHost,
      ) &&
      (servers.smtpPort === own.smtpPort || (takesStartTls && servers.smtpPort === 587))
    );
  });
}

export function browserSignInProvider(provider: MailProviderKey): BrowserSignInProvider | undefined {
  return provider === 'gmail' || provider === 'yandex' ? provider : undefined;
}

/** The name of the provider's sign-in page. Undefined if it only accepts passwords. */
export function signInPageName(provider: MailProviderKey): string | undefined {
  const page = browserSignInProvider(provider);
  return provider === 'outlook' ? 'Microsoft' : page && BROWSER_SIGNIN_NAMES[page];
}

const MAIL_DOMAINS: Readonly<Record<PresetProvider, readonly string[]>> = {
  yandex: ['yandex.ru', 'ya.ru', 'yandex.com', 'yandex.by', 'yandex.kz', 'narod.ru'],
  gmail: ['gmail.com', 'googlemail.com'],
  mailru: ['mail.ru', 'bk.ru', 'inbox.ru', 'list.ru', 'internet.ru'],
  icloud: ['icloud.com', 'me.com', 'mac.com'],
  outlook: ['outlook.com', 'hotmail.com', 'live.com', 'msn.com'],
};

/** The provider that an address belongs to, if its domain is known. */
export function providerOfAddress(email: string): PresetProvider | undefined {
  const domain = email.trim().toLowerCase().split('@').at(-1) ?? '';
  return PROVIDER_GRID.map(({ id }) => id).find(
    (id): id is PresetProvider => id !== 'custom' && MAIL_DOMAINS[id].includes(domain),
  );
}

/** Some servers of Yandex accept only the part before "@" as login. */
export function yandexShortLogin(preset: ProviderPreset | undefined, email: string): LoginOptions {
  const at = email.lastIndexOf('@');
  if (preset?.provider !== 'yandex' || email.slice(at).toLowerCase() !== '@yandex.ru') return {};
  const login = email.slice(0, at);
  return { imapUsername: login, smtpUsername: login };
}

export function isApprovedImapDomain(email: string, domains: readonly string[]): boolean {
  const address = email.trim().toLowerCase();
  return domains.some((domain) => address.endsWith(`@${domain}`));
}

export const MICROSOFT_DEFAULTS: MicrosoftConfiguration = { clientId: '', tenant: '', mailbox: 'personal' };
