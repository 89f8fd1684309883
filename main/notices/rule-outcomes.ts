/*
 * Keeps outcomes in memory, each tied to the version it was reported for, so asking with another
 * version gives undefined.
 */
import type { MailRuleOutcome } from '../../shared/rules/mail-rule.ts';

const MAX_OUTCOMES = 250;

/** The last outcome of each rule, until the account's rules change. */
export function createRuleOutcomes() {
  const outcomes = new Map<string, { version: string; outcome: MailRuleOutcome }>();
  return {
    report(ruleId: string, version: string, outcome: MailRuleOutcome): void {
      outcomes.set(ruleId, { version, outcome });
      // Setting a known key keeps its place in the map, so this is the rule that was added first,
      // even if it reported again since.
      const [oldest] = outcomes.keys();
      if (outcomes.size > MAX_OUTCOMES && oldest !== undefined) outcomes.delete(oldest);
    },
    outcomeOf(ruleId: string, version: string): MailRuleOutcome | undefined {
      const known = outcomes.get(ruleId);
      return known?.version === version ? known.outcome : undefined;
    },
  };
}
