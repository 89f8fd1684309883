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

/** The name and mark of a mailbox as they are edited; empty texts stand for none. */
type EditedAppearance = Required<MailboxAppearance>;

export function shownMailboxAppearance(
  account: PublicMailAccount,
  appearance: MailboxAppearance,
): EditedAppearance {
  const { displayName, email, emoji = '', color = '' } = applyMailboxAppearance(account, appearance);
  return { name: displayName || email, emoji, color };
}

/** Only what was changed: the rest may have been changed on another device meanwhile. */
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

/** What only this computer shows, because the devices share nothing in its place. */
export function ownAppearance(shown: EditedAppearance, shared: MailboxAppearance): MailboxAppearance {
  const name = shown.name.trim();
  return {
    ...(shared.name === undefined && name && name.length <= 120 && { name }),
    ...(shared.emoji === undefined && shown.emoji && { emoji: shown.emoji }),
    ...(shared.color === undefined && shown.color && { color: shown.color }),
  };
}
