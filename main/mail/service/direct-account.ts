import type { MailAccount, OAuthAccount, PasswordAccount } from '../../../shared/accounts/account.ts';
import { hasBrowserSignIn, type MailProviderKey } from '../../../shared/accounts/presets.ts';
import { UserError } from '../../../shared/user-error.ts';
import { validateAccount } from '../../accounts/mail-account.ts';

/** An account whose mail servers this computer connects to directly. */
export type DirectAccount = PasswordAccount | OAuthAccount;

export function directAccount(input: MailAccount): DirectAccount {
  const account = validateAccount(input);
  if (account.imap) return account;
  throw new UserError('Этот почтовый ящик подключён через Velmora Sync.', { code: 'VALIDATION' });
}

/** Used as `getAccessToken` in a program without a browser sign-in: always fails. */
export async function signInRequired({ provider }: { provider: MailProviderKey }): Promise<never> {
  if (hasBrowserSignIn(provider)) {
    throw new UserError('Войдите через браузер в настройках этого почтового аккаунта.', {
      code: 'MAIL_OAUTH_SIGNIN_REQUIRED',
    });
  }
  throw new UserError('Войдите через Microsoft в настройках этого почтового аккаунта.', {
    code: 'MICROSOFT_SIGNIN_REQUIRED',
  });
}
