import type { MailAccount } from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';
import { sameJson } from '../kit/input/json-document.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

export function findAccount(
  { accounts }: ProfileDocument,
  id: string,
  missing = 'Почтовый аккаунт не найден. Добавьте его в настройках.',
): MailAccount {
  const account = accounts.find((stored) => stored.id === id);
  if (!account) throw new UserError(missing);
  return account;
}

/** For use inside a profile change. The account existed a moment ago, so the message doesn't suggest adding one. */
export function findChangedAccount(profile: ProfileDocument, id: string): MailAccount {
  return findAccount(profile, id, 'Почтовый аккаунт не найден.');
}

/** Refuses an address that another account already has. */
export function assertAvailableMailbox(
  { accounts }: ProfileDocument,
  { id, email }: Pick<MailAccount, 'id' | 'email'>,
  message = 'Этот почтовый аккаунт уже добавлен.',
): void {
  const address = email.toLowerCase();
  if (accounts.some((stored) => stored.id !== id && stored.email.toLowerCase() === address)) {
    throw new UserError(message);
  }
}

/**
 * The account as it is stored now. Fails if it differs from the one shown to the user; `comparable` removes the parts
 * that may change by themselves.
 */
export function requireUnchanged(
  { accounts }: ProfileDocument,
  shown: MailAccount,
  comparable: (account: MailAccount) => MailAccount = (account) => account,
): MailAccount {
  const current = accounts.find(({ id }) => id === shown.id);
  if (!current || !sameJson(comparable(current), comparable(shown))) {
    throw new UserError('Настройки аккаунта изменились. Откройте их заново.');
  }
  return current;
}

export function replaceAccount(profile: ProfileDocument, account: MailAccount): void {
  profile.accounts = profile.accounts.map((stored) => (stored.id === account.id ? account : stored));
}
