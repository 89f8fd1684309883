import type { MailAccount } from '../../shared/accounts/account.ts';
import { PRESETS } from '../../shared/accounts/presets.ts';
import { validateAccount } from './mail-account.ts';
import { YANDEX_IMAP_HOSTS } from './yandex-login.ts';

/** They take only application passwords, which have no blanks but are shown and copied with some. */
const HOSTS = [PRESETS.gmail, PRESETS.mailru, PRESETS.icloud].map(({ imap }) => imap.host);
const INVISIBLE = /[\s\u2800\p{Default_Ignorable_Code_Point}]/gu;

/** The password that the user means for the mail server. */
export function typedPassword(password: string, imapHost: string | undefined): string {
  const isForApplication = [...HOSTS, ...YANDEX_IMAP_HOSTS].some((host) => host === imapHost?.toLowerCase());
  return isForApplication ? password.replace(INVISIBLE, '') : password;
}

/** For an account whose password was typed in just now. */
export function withTypedPassword(account: MailAccount): MailAccount {
  if (account.password === undefined) return account;
  return validateAccount({ ...account, password: typedPassword(account.password, account.imap.host) });
}
