/*
 * Ties a contact to a mail folder through a mail rule that carries the contact's id. The functions
 * don't change the lists they get: they return new ones, and storing them is left to the caller.
 */
import type { AddressBookContact } from '../../shared/contacts/address-book.ts';
import type { MailRule } from '../../shared/rules/mail-rule.ts';

/** A mailbox and one of its folders. Without a path new mail stays in the inbox. */
export type FolderChoice = { accountId: string; path: string };
type Rules = readonly MailRule[];

/** The rule for a contact's folder has the contact's id. */
const isRuleOf = (contactId: string) => (rule: MailRule) =>
  rule.id === contactId && rule.fromMatch === 'address';

export const findContactFolderRule = (rules: Rules | undefined, contactId: string) =>
  rules?.find(isRuleOf(contactId));

/**
 * Two missing rules are the same, since each compared field is undefined on both sides.
 */
export function sameContactFolderRule(one: MailRule | undefined, other: MailRule | undefined): boolean {
  return (
    one?.id === other?.id &&
    one?.accountId === other?.accountId &&
    one?.from === other?.from &&
    one?.destination === other?.destination &&
    one?.enabled === other?.enabled
  );
}

export function replaceContactFolderRule(
  rules: Rules,
  contactId: string,
  rule: MailRule | undefined,
): MailRule[] {
  if (!rules.some(isRuleOf(contactId))) return rule ? [...rules, rule] : [...rules];
  // A given rule takes the old one's place in the order. Without one, `flatMap` flattens the empty
  // array away, which removes the old rule.
  return rules.flatMap((known) => (known.id === contactId ? (rule ?? []) : known));
}

export function contactFolderRule({ id, email }: AddressBookContact, folder: FolderChoice): MailRule {
  return {
    id,
    accountId: folder.accountId,
    from: email,
    fromMatch: 'address',
    subject: '',
    action: 'move',
    destination: folder.path,
    enabled: true,
  };
}
