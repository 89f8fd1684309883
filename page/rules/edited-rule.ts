/*
 * Builds rules for the form and defines the order and the action names that the rule screens
 * share. A new rule starts either from the folder in view or from a proposal, and both ways give
 * `undefined` when no listed account fits.
 */
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { isInbox } from '../../shared/mail/folder.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import type { RuleDestination, RuleProposal } from '../model/rule-proposal.ts';

/** A rule in the form, whose action may not be chosen yet. */
export type EditedRule = Omit<MailRule, 'action'> & { action?: MailRule['action'] };

export const RULE_ACTION_LABELS: Record<MailRule['action'], string> = {
  read: 'Отметить прочитанным',
  archive: 'В архив',
  spam: 'В спам',
  move: 'Переместить в папку',
};

/** Rules of contacts are applied after the ordinary ones, so they are listed there. */
export function orderRulesForDisplay(rules: readonly MailRule[]): MailRule[] {
  // Filtering twice keeps the order within each half and leaves the given array untouched. With
  // ordinary rules A and B and a contact's rule C, the list C, A, B becomes A, B, C.
  return [...rules.filter(({ fromMatch }) => !fromMatch), ...rules.filter(({ fromMatch }) => fromMatch)];
}

type Accounts = readonly Pick<PublicMailAccount, 'id'>[];

export function newMailRule(accounts: Accounts, destination?: RuleDestination): EditedRule | undefined {
  // A folder of an account that isn't listed is ignored as a whole, so its path can't end up in a
  // rule for another mailbox. The first account is used instead.
  const target = accounts.some(({ id }) => id === destination?.accountId) ? destination : undefined;
  const accountId = target?.accountId ?? accounts[0]?.id;
  if (accountId === undefined) return;
  const rule = { id: crypto.randomUUID(), accountId, from: '', subject: '', enabled: true };
  if (target?.spam) return { ...rule, action: 'spam' };
  // Spam has been handled above. Without a folder, or in the inbox, a move would have no useful
  // target, so archiving is suggested.
  if (!target || isInbox(target.path)) return { ...rule, action: 'archive' };
  return { ...rule, action: 'move', destination: target.path };
}

export function proposedRule(accounts: Accounts, proposal: RuleProposal | undefined): EditedRule | undefined {
  // Unlike a new rule, a proposal doesn't fall back to another account, since it was made for one
  // mailbox.
  if (!proposal || !accounts.some(({ id }) => id === proposal.accountId)) return;
  return { id: crypto.randomUUID(), ...proposal, enabled: true };
}
