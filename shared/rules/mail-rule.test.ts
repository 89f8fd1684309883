import { expect, test } from 'vitest';
import { findMatchingRule, type MailRule, mailRules } from './mail-rule.ts';

const accounts = [{ id: 'a' }];
const rule: MailRule = { id: 'r', accountId: 'a', from: 'shop', subject: '', action: 'read', enabled: true };
const contact: MailRule = {
  ...rule,
  id: 'c',
  from: 'anna@shop.ru',
  action: 'move',
  destination: 'Анна',
  fromMatch: 'address',
};
const COMPLETE = 'Укажите аккаунт, условие и действие правила.';
const FOLDER = 'Выберите папку назначения для правила.';
const CONTACT = 'Укажите адрес контакта и папку для входящих писем.';

test.each([
  [[{ ...rule, accountId: 'gone' }], COMPLETE],
  [[{ ...rule, from: ' ' }], COMPLETE],
  [[{ ...rule, action: 'move', destination: 'Inbox' }], FOLDER],
  [[{ ...contact, subject: 'x' }], CONTACT],
  [[{ ...contact, from: 'anna@shop' }], CONTACT],
  [[{ ...contact, from: 'anna@shop.ru\t' }], CONTACT],
  [[rule, rule], 'У двух правил совпадают идентификаторы.'],
  [Array.from({ length: 51 }, (_, id) => ({ ...rule, id: `r${id}` })), 'Допустимо до 50 правил почты.'],
])('a wrong list is refused when it is saved (%#)', (rules, message) => {
  expect(() => mailRules(rules, accounts, true)).toThrow(message);
});

test('reading keeps all valid rules with their known fields', () => {
  const stored = [
    { ...rule, from: ' shop ', enabled: 'yes', extra: 1 },
    null,
    { ...rule, action: 'read' },
    contact,
  ];
  expect(mailRules(stored, accounts)).toEqual([{ ...rule, enabled: false }, contact]);
});

test.each([
  { from: { name: 'SHOP', address: 'x@y.ru' }, found: 'r' },
  { from: { name: '', address: 'Anna@Shop.ru' }, found: 'r', why: 'an ordinary rule wins over a contact' },
  { from: { name: '', address: 'x@y.ru' }, found: undefined },
])('mail from $from.name $from.address is handled by $found', ({ from, found }) => {
  expect(findMatchingRule([contact, rule], { from, subject: '' })?.id).toBe(found);
});

test("a contact's rule matches only the whole address", () => {
  const from = (address: string) => findMatchingRule([contact], { from: { name: '', address } })?.id;
  expect([from(' ANNA@shop.ru '), from('joanna@shop.ru')]).toEqual(['c', undefined]);
});
