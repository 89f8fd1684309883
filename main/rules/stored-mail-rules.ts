import { randomUUID } from 'node:crypto';
import { type MailRule, mailRules } from '../../shared/rules/mail-rule.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { handedOverRules } from '../settings/handed-over-rules.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    mailRules?: MailRule[];
    /** By account id. The value changes with the account's rules. */
    mailRuleRevisions?: Record<string, string>;
  }
}

/**
 * Stores checked rules in the profile. Accounts whose rules have changed get a new revision. The copies of
 * rules that the sync service applies stay.
 */
export function storeMailRules(profile: ProfileDocument, rules: readonly MailRule[]): void {
  const previous = mailRules(profile.mailRules, profile.accounts);
  const ids = new Set(rules.map(({ id }) => id));
  const served = handedOverRules(profile);
  const next = [...rules, ...previous.filter(({ id }) => served.has(id) && !ids.has(id))];
  const revisions = profile.mailRuleRevisions ?? {};
  profile.mailRuleRevisions = Object.fromEntries(
    profile.accounts.flatMap(({ id }) => {
      const rules = JSON.stringify(rulesOf(next, id));
      const isSame = rules === JSON.stringify(rulesOf(previous, id));
      const revision = isSame ? revisions[id] : randomUUID();
      return rules !== '[]' && revision ? [[id, revision]] : [];
    }),
  );
  profile.mailRules = next;
}

/** Changes with an account's rules. Data saved for another version no longer applies. */
export function mailRuleVersion(
  profile: ProfileDocument,
  accountId: string,
  rules: readonly MailRule[],
): string {
  const enabled = () => rulesOf(rules, accountId).filter((rule) => rule.enabled);
  return profile.mailRuleRevisions?.[accountId] ?? JSON.stringify(enabled());
}

function rulesOf(rules: readonly MailRule[], accountId: string): MailRule[] {
  return rules.filter((rule) => rule.accountId === accountId);
}
