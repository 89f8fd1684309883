import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { MailboxAppearance } from '../../shared/accounts/mailbox-appearance.ts';

/** The account under the name and mark that the user gave its mailbox. An empty mark counts: it hides the account's own. */
export function applyMailboxAppearance(
  account: PublicMailAccount,
  appearance: MailboxAppearance | undefined,
): PublicMailAccount {
  if (!appearance) return account;
  const { name, emoji, color } = appearance;
  return {
    ...account,
    ...(name !== undefined && { displayName: name }),
    ...(emoji !== undefined && { emoji }),
    ...(color !== undefined && { color }),
  };
}
