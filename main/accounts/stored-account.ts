import type { MailAccount } from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

export function findAccount({ accounts }: ProfileDocument, id: string): MailAccount {
  const account = accounts.find((stored) => stored.id === id);
  if (!account) throw new UserError('Почтовый аккаунт не найден. Добавьте его в настройках.');
  return account;
}

/** Refuses an address that another account already has. */
export function assertAvailableMailbox(
  { accounts }: ProfileDocument,
  { id, email }: Pick<MailAccount, 'id' | 'email'>,
): void {
  const address = email.toLowerCase();
  if (accounts.some((stored) => stored.id !== id && stored.email.toLowerCase() === address)) {
    throw new UserError('Этот почтовый аккаунт уже добавлен.');
  }
}
