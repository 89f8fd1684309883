import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MailAction } from '../../shared/mail/listing.ts';
import { type MessageSummary, messagePlace } from '../../shared/mail/message.ts';
import { findMatchingRule, type MailRule, type MailRuleOutcome } from '../../shared/rules/mail-rule.ts';
import type { JobEnd } from '../changes/mail-mutation.ts';
import { mailError } from '../kit/mail-error.ts';
import { applyMailActions, type SubmitBatch } from '../mailbox/mail-actions.ts';
import type { NotificationMail } from '../mailbox/mailbox.ts';

type Matched = { message: MessageSummary; rule: MailRule };
type Input = {
  /** Queues the rules' actions, so that they survive a restart or a lost connection. */
  mail: Pick<NotificationMail, 'batchMessages'>;
  account: MailAccount;
  /** The account's enabled rules, in their order. */
  rules: readonly MailRule[];
  messages: readonly MessageSummary[];
  tally: RuleTally;
  /** Called with the messages whose actions the server has refused. They stay in the inbox unchanged. */
  onRefused: (messages: MessageSummary[]) => void;
};
type Sorted = {
  /** The UIDs of messages that will be marked as read or moved, and so need no notification unless the server refuses. */
  settled: ReadonlySet<number>;
  /** The messages whose actions couldn't be queued. */
  failed: MessageSummary[];
};

/** Applies the rules to new messages. A rule's outcome counts the changes made by the server. */
export async function applyInboxRules(input: Input): Promise<Sorted> {
  const { mail, account, rules, messages, tally, onRefused } = input;
  const matched = messages.flatMap((message): Matched[] => {
    const rule = findMatchingRule(rules, message);
    return rule ? [{ message, rule }] : [];
  });
  if (matched.length === 0) return { settled: new Set(), failed: [] };
  const submitBatch: SubmitBatch = async (_, batch, summaries) => {
    const entries = matched.filter(({ message }) => batch.uids.includes(message.uid));
    try {
      const onEnd = ({ error, applied }: JobEnd) => {
        if (error !== undefined) {
          tally.count(entries, error);
          onRefused(entries.map(({ message }) => message));
          return;
        }
        const isGone = ({ message }: Matched) => applied?.includes(message.uid) === false;
        tally.count(
          entries.filter((entry) => !isGone(entry)),
          undefined,
        );
        tally.count(entries.filter(isGone), 'Письмо уже отсутствует в папке.');
      };
      return await mail.batchMessages(account, batch, onEnd, summaries);
    } catch (error) {
      tally.count(entries, mailError(error));
      throw error;
    }
  };
  const results = await applyMailActions(
    async () => account,
    matched.map(({ message, rule }) => ruleAction(account, message, rule)),
    submitBatch,
  );
  const ends = matched.map((entry, index) => ({ ...entry, result: results[index] }));
  const failed = ends.filter(({ result }) => result?.error !== undefined);
  const settled = ends.filter(
    ({ rule, result }) => result?.moved || (rule.action === 'read' && result?.error === undefined),
  );
  return {
    settled: new Set(settled.map(({ message }) => message.uid)),
    failed: failed.map(({ message }) => message),
  };
}

export type RuleTally = ReturnType<typeof createRuleTally>;

/** Counts the results of the rules in one check and reports each new count at once. */
export function createRuleTally(
  reportRule: (ruleId: string, outcome: MailRuleOutcome) => void,
  now: () => number,
) {
  const outcomes = new Map<string, MailRuleOutcome>();
  return {
    count(entries: readonly { rule: MailRule }[], error: string | undefined): void {
      for (const [id, { length }] of Map.groupBy(entries, ({ rule }) => rule.id)) {
        const { succeeded = 0, failed = 0, error: first = error } = outcomes.get(id) ?? {};
        const outcome = {
          succeeded: error === undefined ? succeeded + length : succeeded,
          failed: error === undefined ? failed : failed + length,
          ...(first !== undefined && { error: first }),
          checkedAt: new Date(now()).toISOString(),
        };
        outcomes.set(id, outcome);
        reportRule(id, outcome);
      }
    },
  };
}

function ruleAction(account: MailAccount, message: MessageSummary, rule: MailRule): MailAction {
  return {
    accountId: account.id,
    ...messagePlace(message),
    action: rule.action,
    summary: message,
    ...(rule.action === 'move' && rule.destination !== undefined && { destination: rule.destination }),
  };
}
