import type { MailProviderKey, PresetProvider, ServerConfig } from './account.ts';

type ProviderPreset = { name: string; imap: ServerConfig; smtp: ServerConfig };

const implicitTls = (host: string, port: number): ServerConfig => ({ host, port, secure: true });
const startTls = (host: string): ServerConfig => ({ host, port: 587, secure: false });

/** The servers of providers that need no manual settings. */
export const PRESETS: Readonly<Record<PresetProvider, Readonly<ProviderPreset>>> = {
  yandex: {
    name: 'Яндекс',
    imap: implicitTls('imap.yandex.ru', 993),
    smtp: implicitTls('smtp.yandex.ru', 465),
  },
  gmail: {
    name: 'Gmail',
    imap: implicitTls('imap.gmail.com', 993),
    smtp: implicitTls('smtp.gmail.com', 465),
  },
  mailru: {
    name: 'Mail.ru',
    imap: implicitTls('imap.mail.ru', 993),
    smtp: implicitTls('smtp.mail.ru', 465),
  },
  icloud: {
    name: 'iCloud',
    imap: implicitTls('imap.mail.me.com', 993),
    smtp: startTls('smtp.mail.me.com'),
  },
  outlook: {
    name: 'Outlook (требует OAuth у провайдера)',
    imap: implicitTls('outlook.office365.com', 993),
    smtp: startTls('smtp.office365.com'),
  },
};

for (const preset of Object.values(PRESETS)) {
  Object.freeze(preset.imap);
  Object.freeze(preset.smtp);
  Object.freeze(preset);
}
Object.freeze(PRESETS);

/** Returns the preset's key; any other value means the user's own servers. */
export function providerKey(value: unknown): MailProviderKey {
  return typeof value === 'string' && Object.hasOwn(PRESETS, value) ? (value as PresetProvider) : 'custom';
}
