import type { MailAccount } from '../../shared/accounts/account.ts';

/** Both host names lead to the same mailboxes. */
export const YANDEX_IMAP_HOSTS = ['imap.yandex.ru', 'imap.yandex.com'];

export function usesYandexImap({ provider, imap }: MailAccount): boolean {
  const isYandexServer = imap && YANDEX_IMAP_HOSTS.includes(imap.host) && imap.port === 993 && imap.secure;
  return provider === 'yandex' && isYandexServer === true;
}

/** The short login of a personal Yandex mailbox. Some Yandex servers expect it instead of the full address. */
export function personalYandexLogin(account: MailAccount): string | undefined {
  return usesYandexImap(account) ? /^(.*)@yandex\.(?:ru|com)$/i.exec(account.email)?.[1] : undefined;
}
