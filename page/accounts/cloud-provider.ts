import type { MicrosoftConfiguration } from '../../shared/accounts/account.ts';

/** The kinds of mailboxes that the sync service can connect. */
export type CloudProvider = 'outlook' | 'gmail' | 'yandex' | 'custom';

const LABELS: Readonly<Record<CloudProvider, string>> = {
  outlook: 'Outlook.com',
  gmail: 'Gmail',
  yandex: 'Яндекс Почта',
  custom: 'Почта IMAP',
};

export function cloudProviderLabel(
  provider: CloudProvider,
  mailbox?: MicrosoftConfiguration['mailbox'],
): string {
  return provider === 'outlook' && mailbox === 'work' ? 'Microsoft 365' : LABELS[provider];
}
