import type { MailAccount } from '../../shared/accounts/account.ts';
import { PRESET_PROVIDERS, PRESETS, serversOf } from '../../shared/accounts/presets.ts';
import { validateAccount } from './mail-account.ts';

/** These servers accept only app passwords. Those contain no spaces, but are displayed and copied with some. */
const HOSTS = PRESET_PROVIDERS.filter((provider) => PRESETS[provider].takesPassword)
  .flatMap(serversOf)
  .map(({ imap }) => imap.host);
const INVISIBLE = /[\s\u2800\p{Default_Ignorable_Code_Point}]/gu;

/** Removes the spaces from a copied app password. */
export function typedPassword(password: string, imapHost: string | undefined): string {
  const isForApplication = imapHost !== undefined && HOSTS.includes(imapHost.toLowerCase());
  return isForApplication ? password.replace(INVISIBLE, '') : password;
}

/** For an account whose password has just been entered. */
export function withTypedPassword(account: MailAccount): MailAccount {
  if (account.password === undefined) return account;
  return validateAccount({ ...account, password: typedPassword(account.password, account.imap.host) });
}
