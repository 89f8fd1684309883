import type { MessageSummary } from '../../shared/mail/message.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { isLine } from '../../shared/text.ts';

export type RuleProposal = Pick<MailRule, 'accountId' | 'from' | 'subject'>;
/** The folder whose menu opens the form for a new rule. */
export type RuleDestination = { accountId: string; path: string; spam: boolean };
type Listed = Pick<MessageSummary, 'accountId' | 'from' | 'subject'>;

/** The condition that matches all these letters of one mailbox: their sender, or else their subject. */
export function proposeRuleFromMessages(messages: readonly Listed[]): RuleProposal | undefined {
  const [first] = messages;
  if (!first || messages.some(({ accountId }) => accountId !== first.accountId)) return;
  const { accountId } = first;
  const from = common(messages, (message) => message.from.address);
  if (from) return { accountId, from, subject: '' };
  const subject = common(messages, (message) => message.subject);
  return subject ? { accountId, from: '', subject } : undefined;
}

function common(messages: readonly Listed[], read: (message: Listed) => string): string | undefined {
  const [first, ...others] = messages;
  const text = first && cleanRuleText(read(first));
  const key = text?.toLowerCase();
  return others.every((message) => cleanRuleText(read(message)).toLowerCase() === key) ? text : undefined;
}

function cleanRuleText(text: string): string {
  const trimmed = text.trim();
  return isLine(trimmed, 320) ? trimmed : '';
}
