import type { PublicMailAccount } from '../../shared/accounts/account.ts';

/**
 * The name of a mailbox among the others. One that nobody has named has the beginning of its address, as the same person's
 * others may: then the rest of the address tells them apart.
 */
export function accountLabel(
  { displayName, email }: PublicMailAccount,
  accounts: readonly PublicMailAccount[],
): string {
  const label = displayName || email;
  const [local, domain] = email.split('@');
  if (!domain || label !== local) return label;
  const isShared = accounts.filter((other) => (other.displayName || other.email) === label).length > 1;
  return isShared ? domain : label;
}
