import type { MailAccount } from '../../shared/accounts/account.ts';
import { serversOf } from '../../shared/accounts/presets.ts';

export function usesYandexImap({ provider, imap }: MailAccount): boolean {
  if (provider !== 'yandex' || imap?.port !== 993 || !imap.secure) return false;
  return serversOf(provider).some((servers) => servers.imap.host === imap.host);
}

/** The short login of a personal Yandex mailbox. Some Yandex servers expect it instead of the full address. */
export function personalYandexLogin(account: MailAccount): string | undefined {
  return usesYandexImap(account) ? /^(.*)@yandex\.(?:ru|com)$/i.exec(account.email)?.[1] : undefined;
}
