import { isMailAddress } from '../mail/mail-address.ts';
import { isFolderPath, type MessageSummary } from '../mail/message.ts';
import { isRecord, type JsonRecord } from '../records.ts';
import { composed, isIdentifier, isLine, matches } from '../text.ts';
import { UserError } from '../user-error.ts';

export type MailRuleOutcome = { succeeded: number; failed: number; error?: string; checkedAt: string };

export type MailRule = {
  id: string;
  accountId: string;
  from: string;
  subject: string;
  enabled: boolean;
  action: 'read' | 'archive' | 'spam' | 'move';
  /** Only for a move. */
  destination?: string;
  /** Set for a contact's folder rule, which compares the whole address. */
  fromMatch?: 'address';
  outcome?: MailRuleOutcome;
};

type Accounts = readonly { id: string }[];

export const MAIL_RULE_LIMIT = 50;
const ACTIONS: readonly unknown[] = ['read', 'archive', 'spam', 'move'];

/**
 * Returns the valid rules of a list in their order; with `strict`, throws at the first problem. The list may be longer than
 * a user can make it, because the rules of a reconnected mailbox, kept by the sync service, are added to it.
 */
export function mailRules(
  value: unknown,
  accounts: Accounts,
  strict = false,
  limit = MAIL_RULE_LIMIT,
): MailRule[] {
  if (strict && !(Array.isArray(value) && value.length <= limit)) {
    throw new UserError('Допустимо до 50 правил почты.');
  }
  if (!Array.isArray(value)) return [];
  const rules = new Map<string, MailRule>();
  for (const entry of value) {
    try {
      const rule = readRule(entry, accounts);
      if (rules.has(rule.id)) throw new UserError('У двух правил совпадают идентификаторы.');
      rules.set(rule.id, rule);
    } catch (error) {
      if (strict) throw error;
    }
  }
  return [...rules.values()];
}

/** Returns the rule for a message. Ordinary rules take precedence over contacts' folder rules, whatever their order. */
export function findMatchingRule(
  rules: readonly MailRule[],
  message: Partial<Pick<MessageSummary, 'from' | 'subject'>>,
): MailRule | undefined {
  const sender = `${message.from?.name ?? ''} ${message.from?.address ?? ''}`.toLowerCase();
  const subject = (message.subject ?? '').toLowerCase();
  const address = addressKey(message.from?.address ?? '');
  const enabled = rules.filter((rule) => rule.enabled);
  return (
    enabled.find(
      (rule) =>
        !rule.fromMatch &&
        sender.includes(rule.from.toLowerCase()) &&
        subject.includes(rule.subject.toLowerCase()),
    ) ?? enabled.find((rule) => rule.fromMatch && addressKey(rule.from) === address)
  );
}

function readRule(entry: unknown, accounts: Accounts): MailRule {
  const source = isRecord(entry) ? entry : {};
  const { id, accountId, from, subject, action } = source;
  const isComplete =
    isIdentifier(id) &&
    accounts.some((account) => account.id === accountId) &&
    isLine(from, 320) &&
    isLine(subject, 320) &&
    (from.trim() !== '' || subject.trim() !== '') &&
    ACTIONS.includes(action);
  if (!isComplete) throw new UserError('Укажите аккаунт, условие и действие правила.');
  const rule = {
    id,
    accountId,
    from: from.trim(),
    subject: subject.trim(),
    action,
    enabled: source.enabled === true,
  } as MailRule;
  if (source.fromMatch !== undefined) Object.assign(rule, contactMatch(source, rule));
  if (rule.action === 'move') rule.destination = readDestination(source.destination);
  return rule;
}

function contactMatch(source: JsonRecord, rule: MailRule): Pick<MailRule, 'from' | 'fromMatch'> {
  const from = rule.from.normalize('NFC');
  const isContactRule =
    source.fromMatch === 'address' &&
    rule.action === 'move' &&
    rule.subject === '' &&
    !matches(source.from, /[\u0000-\u001f\u007f-\u009f]/) &&
    isMailAddress(from) &&
    !/[,;:"\\]/.test(from) &&
    new TextEncoder().encode(from).length <= 320;
  if (!isContactRule) throw new UserError('Укажите адрес контакта и папку для входящих писем.');
  return { from, fromMatch: 'address' };
}

function readDestination(value: unknown): string {
  const isFolder = isFolderPath(value) && value.toUpperCase() !== 'INBOX';
  if (!isFolder) throw new UserError('Выберите папку назначения для правила.');
  return value;
}

function addressKey(address: string): string {
  return composed(address.trim(), 320).toLowerCase();
}
