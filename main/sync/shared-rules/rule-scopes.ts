import { liveConnection } from '../../../shared/accounts/account.ts';
import { type MailRule, mailRules } from '../../../shared/rules/mail-rule.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { handedOverRules } from '../../settings/handed-over-rules.ts';
import { checkedRules, type SharedMailRulesSnapshot } from './rules-client.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /**
     * A change of local and shared rules that isn't confirmed yet, stored before the service receives its part. `before`: the
     * local rules that were changed.
     */
    mailRulesPending?: Record<'cloud' | 'local' | 'before', MailRule[]>;
  }
}

/**
 * Returns the mailboxes whose rules are compared with the service: account id to connection id. A disconnected mailbox is
 * compared once more, because the service can have later rules than this computer. Then the server copy has its rules.
 */
export function comparedMailboxes(profile: ProfileDocument): Map<string, string> {
  const { accounts, sync, mailRulesCloudAccounts = {} } = profile;
  const compared = accounts.flatMap((account) => {
    const connection = liveConnection(account);
    const isOwn = connection && connection.ownerId === sync?.userId;
    const id = isOwn ? connection.id : mailRulesCloudAccounts[account.id];
    return id ? [[account.id, id] as const] : [];
  });
  return new Map(compared);
}

/** Returns the rules that this computer applies, without those that are on their way to the service. */
export function localRulesOf(profile: ProfileDocument): MailRule[] {
  const leaving = profile.mailRulesPending?.cloud ?? [];
  const served = handedOverRules(profile).union(new Set(leaving.map(({ id }) => id)));
  return mailRules(profile.mailRules, profile.accounts).filter(({ id }) => !served.has(id));
}

/** Returns the service's rules for mailboxes of this computer. Of two with the same id, the local one is shown. */
export function serviceRules(
  profile: ProfileDocument,
  rules: readonly MailRule[],
  local: readonly MailRule[],
): MailRule[] {
  const accounts = new Map([...comparedMailboxes(profile)].map(([id, connectionId]) => [connectionId, id]));
  return rules.flatMap((rule) => {
    const accountId = accounts.get(rule.accountId);
    return accountId === undefined || local.some(({ id }) => id === rule.id) ? [] : [{ ...rule, accountId }];
  });
}

/** Returns the service's list with `next` in place of the rules `shown` on this computer. */
export function listForService(
  profile: ProfileDocument,
  snapshot: SharedMailRulesSnapshot,
  shown: readonly MailRule[],
  next: readonly MailRule[],
): MailRule[] {
  const connections = comparedMailboxes(profile);
  const known = new Set([...shown, ...next].map(({ id }) => id));
  const own = next.map((rule) => ({ ...rule, accountId: connections.get(rule.accountId) ?? '' }));
  return checkedRules({ ...snapshot, rules: [...own, ...snapshot.rules.filter(({ id }) => !known.has(id))] });
}
