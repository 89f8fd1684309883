import type { MailAccount } from '../../../shared/accounts/account.ts';

const IMAP_HOSTS = ['imap.yandex.ru', 'imap.yandex.com'];

/** The short login of a personal Yandex mailbox, which some of its servers take instead of the whole address. */
export function personalYandexLogin({ provider, imap, email }: MailAccount): string | undefined {
  const isYandexServer = imap && IMAP_HOSTS.includes(imap.host) && imap.port === 993 && imap.secure;
  if (provider !== 'yandex' || !isYandexServer) return undefined;
  return /^(.*)@yandex\.(?:ru|com)$/i.exec(email)?.[1];
}
