import type { MicrosoftConfiguration, PersonalImapServers } from '../../shared/accounts/account.ts';
import {
  areServersOf,
  type MailProviderKey,
  PRESET_PROVIDERS,
  PRESETS,
  type PresetProvider,
  presetOf,
} from '../../shared/accounts/presets.ts';
import type { LoginOptions } from './mail-servers.ts';

type ProviderTile = { id: MailProviderKey; name: string; mark: string; color: string };

export const PROVIDER_GRID: readonly ProviderTile[] = [
  ...PRESET_PROVIDERS.map((id) => ({ id, ...PRESETS[id] })),
  { id: 'custom', name: 'Другая почта', mark: '+', color: '#6b7485' },
];

/** A provider with known servers, for which a password is enough. */
export type PasswordPreset = { provider: PresetProvider; servers: PersonalImapServers };

const PASSWORD_PRESETS = PRESET_PROVIDERS.filter((provider) => PRESETS[provider].takesPassword).map(
  (provider): PasswordPreset => {
    const { imap, smtp } = PRESETS[provider];
    return {
      provider,
      servers: { imapHost: imap.host, smtpHost: smtp.host, smtpPort: smtp.secure ? 465 : 587 },
    };
  },
);

export function findProviderPreset(provider: MailProviderKey): PasswordPreset | undefined {
  return PASSWORD_PRESETS.find((preset) => preset.provider === provider);
}

export function matchProviderPreset(servers: PersonalImapServers): PasswordPreset | undefined {
  const { smtpPort } = servers;
  return PASSWORD_PRESETS.find(
    ({ provider, servers: usual }) =>
      areServersOf(provider, servers) &&
      (smtpPort === usual.smtpPort || (presetOf(provider).takesStartTls && smtpPort === 587)),
  );
}

/** The provider that an address belongs to, if its domain is known. */
export function providerOfAddress(email: string): PresetProvider | undefined {
  const domain = email.trim().toLowerCase().split('@').at(-1) ?? '';
  return PRESET_PROVIDERS.find((provider) => PRESETS[provider].domains.includes(domain));
}

/** Some servers of Yandex accept only the part before "@" as login. */
export function yandexShortLogin(preset: PasswordPreset | undefined, email: string): LoginOptions {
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
