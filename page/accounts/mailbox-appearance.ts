import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { MailboxAppearance } from '../../shared/accounts/mailbox-appearance.ts';

/** Applies the name and mark that the user gave the mailbox. An empty mark hides the account's own. */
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

/** The edited name and mark. Empty texts mean that there is none. */
type EditedAppearance = Required<MailboxAppearance>;

export function shownMailboxAppearance(
  account: PublicMailAccount,
  appearance: MailboxAppearance,
): EditedAppearance {
  const { displayName, email, emoji = '', color = '' } = applyMailboxAppearance(account, appearance);
  return { name: displayName || email, emoji, color };
}

/** The changed members only, because another device may have changed the others meanwhile. */
export function mailboxAppearancePatch(shown: EditedAppearance, edited: EditedAppearance): MailboxAppearance {
  const name = edited.name.trim();
  const emoji = edited.emoji.trim();
  const color = edited.color.trim().toLowerCase();
  return {
    ...(name !== shown.name && { name }),
    ...(emoji !== shown.emoji && { emoji }),
    ...(color !== shown.color.toLowerCase() && { color }),
  };
}

/** Values shown only on this computer, because the devices share none. */
export function ownAppearance(shown: EditedAppearance, shared: MailboxAppearance): MailboxAppearance {
  const name = shown.name.trim();
  return {
    ...(shared.name === undefined && name && name.length <= 120 && { name }),
    ...(shared.emoji === undefined && shown.emoji && { emoji: shown.emoji }),
    ...(shared.color === undefined && shown.color && { color: shown.color }),
  };
}
