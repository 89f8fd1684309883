export type ServerConfig = {
  host: string;
  port: number;
  /** True: TLS from the first byte. False: mandatory STARTTLS. */
  secure: boolean;
};

export type MailServers = { imap: ServerConfig; smtp: ServerConfig };

/** A mail provider whose servers the user need not know. */
type ProviderPreset = MailServers & {
  name: string;
  /** The letter and its color in the list of providers. */
  mark: string;
  color: string;
  /** The domains of its addresses. */
  domains: readonly string[];
  /** Whether mail programs can sign in with a password. It is always one made for them, not the user's usual one. */
  takesPassword: boolean;
  /** The name of the page on which the user signs in, if the provider lets mail programs use one. */
  signInPage?: string;
  /** Other names of its servers, which lead to the same mailboxes. */
  international?: MailServers;
  /** Whether its SMTP server also accepts port 587 with STARTTLS. */
  takesStartTls?: true;
};

const implicitTls = (host: string, port: number): ServerConfig => Object.freeze({ host, port, secure: true });
const startTls = (host: string): ServerConfig => Object.freeze({ host, port: 587, secure: false });

/** All that the program knows of each provider, in the order in which they are offered. */
export const PRESETS = Object.freeze({
  yandex: {
    name: 'Яндекс',
    mark: 'Я',
    color: '#d64040',
    domains: ['yandex.ru', 'ya.ru', 'yandex.com', 'yandex.by', 'yandex.kz', 'narod.ru'],
    takesPassword: true,
    signInPage: 'Яндекс',
    imap: implicitTls('imap.yandex.ru', 993),
    smtp: implicitTls('smtp.yandex.ru', 465),
    international: {
      imap: implicitTls('imap.yandex.com', 993),
      smtp: implicitTls('smtp.yandex.com', 465),
    },
    takesStartTls: true,
  },
  gmail: {
    name: 'Gmail',
    mark: 'G',
    color: '#4074c8',
    domains: ['gmail.com', 'googlemail.com'],
    takesPassword: true,
    signInPage: 'Google',
    imap: implicitTls('imap.gmail.com', 993),
    smtp: implicitTls('smtp.gmail.com', 465),
    takesStartTls: true,
  },
  mailru: {
    name: 'Mail.ru',
    mark: '@',
    color: '#236ac7',
    domains: ['mail.ru', 'bk.ru', 'inbox.ru', 'list.ru', 'internet.ru'],
    takesPassword: true,
    imap: implicitTls('imap.mail.ru', 993),
    smtp: implicitTls('smtp.mail.ru', 465),
  },
  icloud: {
    name: 'iCloud',
    mark: 'i',
    color: '#438bb7',
    domains: ['icloud.com', 'me.com', 'mac.com'],
    takesPassword: true,
    imap: implicitTls('imap.mail.me.com', 993),
    smtp: startTls('smtp.mail.me.com'),
  },
  outlook: {
    name: 'Outlook',
    mark: 'O',
    color: '#2768ac',
    domains: ['outlook.com', 'hotmail.com', 'live.com', 'msn.com'],
    takesPassword: false,
    signInPage: 'Microsoft',
    imap: implicitTls('outlook.office365.com', 993),
    smtp: startTls('smtp.office365.com'),
  },
} satisfies Record<string, ProviderPreset>);

export type PresetProvider = keyof typeof PRESETS;
/** "custom" stands for the user's own servers. */
export type MailProviderKey = PresetProvider | 'custom';

type WithChoice<Key extends PresetProvider> = (typeof PRESETS)[Key] extends {
  signInPage: string;
  takesPassword: true;
}
  ? Key
  : never;
/** Providers with which the user can sign in through the browser instead of with a password. */
export type BrowserSignInProvider = { [Key in PresetProvider]: WithChoice<Key> }[PresetProvider];

export const PRESET_PROVIDERS = Object.keys(PRESETS) as PresetProvider[];

/** Returns the preset's key; any other value means the user's own servers. */
export function providerKey(value: unknown): MailProviderKey {
  return isPreset(value) ? value : 'custom';
}

export function hasBrowserSignIn(provider: unknown): provider is BrowserSignInProvider {
  return isPreset(provider) && PRESETS[provider].takesPassword && signInPageName(provider) !== undefined;
}

/** Returns undefined if the provider only accepts passwords. */
export function signInPageName(provider: MailProviderKey): string | undefined {
  return isPreset(provider) ? presetOf(provider).signInPage : undefined;
}

/** Returns the servers under all their names. */
export function serversOf(provider: PresetProvider): MailServers[] {
  const { imap, smtp, international } = presetOf(provider);
  return [{ imap, smtp }, ...(international ? [international] : [])];
}

/** Whether both servers are the provider's, under its usual or its international names but not mixed. Ports aren't compared. */
export function areServersOf(
  provider: PresetProvider,
  { imapHost, smtpHost }: { imapHost: string; smtpHost: string },
): boolean {
  return serversOf(provider).some(({ imap, smtp }) => imap.host === imapHost && smtp.host === smtpHost);
}

export const presetOf = (provider: PresetProvider): ProviderPreset => PRESETS[provider];

function isPreset(value: unknown): value is PresetProvider {
  return typeof value === 'string' && Object.hasOwn(PRESETS, value);
}
