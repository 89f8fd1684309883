import type { MailAccount } from '../../shared/accounts/account.ts';
import { PRESETS } from '../../shared/accounts/presets.ts';
import { validateAccount } from './mail-account.ts';
import { YANDEX_IMAP_HOSTS } from './yandex-login.ts';

/** These servers accept only app passwords. Those contain no spaces, but are displayed and copied with some. */
const HOSTS = [PRESETS.gmail, PRESETS.mailru, PRESETS.icloud].map(({ imap }) => imap.host);
const INVISIBLE = /[\s\u2800\p{Default_Ignorable_Code_Point}]/gu;

/** Removes the spaces from a copied app password. */
export function typedPassword(password: string, imapHost: string | undefined): string {
  const isForApplication = [...HOSTS, ...YANDEX_IMAP_HOSTS].some((host) => host === imapHost?.toLowerCase());
  return isForApplication ? password.replace(INVISIBLE, '') : password;
}

/** For an account whose password has just been entered. */
export function withTypedPassword(account: MailAccount): MailAccount {
  if (account.password === undefined) return account;
  return validateAccount({ ...account, password: typedPassword(account.password, account.imap.host) });
}
