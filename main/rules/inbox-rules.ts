import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MailAction } from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { findMatchingRule, type MailRule, type MailRuleOutcome } from '../../shared/rules/mail-rule.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import { applyMailActions } from '../mailbox/mail-actions.ts';

type Input = {
  /** Queues the actions, so that they survive a restart and a lost connection. */
  mail: Pick<MailProvider, 'batchMessages'>;
  account: MailAccount;
  /** The account's enabled rules, in their order. */
  rules: readonly MailRule[];
  messages: readonly MessageSummary[];
  reportRule: (ruleId: string, outcome: MailRuleOutcome) => void;
  now: () => number;
  mailError: (error: unknown) => string;
};

/** Has each message done what its rule says. Answers the UIDs that need no notice any more: read, or moved away. */
export async function applyInboxRules(input: Input): Promise<ReadonlySet<number>> {
  const { mail, account, rules, messages, reportRule, now, mailError } = input;
  const matched = messages.flatMap((message) => {
    const rule = findMatchingRule(rules, message);
    return rule ? [{ message, rule }] : [];
  });
  if (matched.length === 0) return new Set();
  const results = await applyMailActions(
    mail,
    async () => account,
    matched.map(({ message, rule }) => ruleAction(account, message, rule)),
    mailError,
  );

  const settled = new Set<number>();
  const outcomes = new Map<string, MailRuleOutcome>();
  for (const [index, { message, rule }] of matched.entries()) {
    const result = results[index];
    const outcome = outcomes.get(rule.id) ?? {
      succeeded: 0,
      failed: 0,
      checkedAt: new Date(now()).toISOString(),
    };
    outcomes.set(rule.id, outcome);
    if (!result || result.error !== undefined) {
      outcome.failed += 1;
      outcome.error ??= result?.error ?? '';
      continue;
    }
    outcome.succeeded += 1;
    if (rule.action === 'read' || result.moved) settled.add(message.uid);
  }
  for (const [id, outcome] of outcomes) reportRule(id, outcome);
  return settled;
}

function ruleAction(account: MailAccount, message: MessageSummary, rule: MailRule): MailAction {
  const { folder, uid, uidValidity, methodEpoch } = message;
  return {
    accountId: account.id,
    folder,
    uid,
    ...(uidValidity !== undefined && { uidValidity }),
    ...(methodEpoch !== undefined && { methodEpoch }),
    action: rule.action,
    ...(rule.action === 'move' && rule.destination !== undefined && { destination: rule.destination }),
  };
}
