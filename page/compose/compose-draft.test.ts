import { expect, test } from 'vitest';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { COMPOSE_TEXT_MAX } from '../../shared/compose/compose-document.ts';
import type { FormattedMessage } from '../../shared/mail/document.ts';
import { listedMessage } from '../testing/listed-message.ts';
import { createComposeDraft } from './compose-draft.ts';

const account = (id: string, email: string): PublicMailAccount => ({
  id,
  email,
  displayName: '',
  provider: 'custom',
});
const accounts = [account('a', 'Anna@example.test'), account('b', 'studio@example.test')];
const people = (...addresses: string[]) => addresses.map((address) => ({ name: '', address }));

const received: FormattedMessage = {
  ...listedMessage(1),
  from: { name: 'Борис', address: 'boris@example.org' },
  to: people('anna@example.test', 'vera@example.org'),
  cc: people('VERA@example.org', 'gleb@example.org', 'studio@example.test'),
  subject: 'Смета',
  date: new Date(2026, 2, 5, 14, 7, 9).toISOString(),
  text: 'Добрый день!\r\nСмета во вложении.',
  messageId: '<3@x>',
  inReplyTo: '<2@x>',
  references: ['<1@x>', 'broken', '<2@x>', '<1@x>'],
  replyTo: [],
  attachments: [],
};

function answer(mode: 'reply' | 'replyAll' | 'forward', change: Partial<FormattedMessage> = {}) {
  return createComposeDraft(accounts, 'b', undefined, { mode, message: { ...received, ...change } });
}

test('a reply goes to the sender, quotes the letter and continues its conversation', () => {
  expect(answer('reply')).toMatchObject({
    accountId: 'a',
    to: 'boris@example.org',
    cc: '',
    subject: 'Re: Смета',
    inReplyTo: '<3@x>',
    references: ['<1@x>', '<2@x>', '<3@x>'],
    text: '\n\n05.03.2026, 14:07:09, Борис <boris@example.org>:\n> Добрый день!\n> Смета во вложении.',
  });
  expect(answer('reply', { replyTo: people('list@example.org') }).to).toBe('list@example.org');
});

test.each([
  { from: { name: '', address: '' }, date: received.date, begins: '05.03.2026, 14:07:09:\n> ' },
  { from: { name: 'Борис', address: '' }, date: '', begins: 'Борис:\n> ' },
  { from: { name: '', address: '' }, date: '', begins: '> ' },
])('a reply to a letter of "$from.name" from "$date" begins with known details', ({ begins, ...change }) => {
  expect(answer('reply', change).text).toBe(`\n\n${begins}Добрый день!\n> Смета во вложении.`);
  expect(answer('forward', change).text).not.toMatch(/Invalid|<>/);
});

test('a reply to all contains every recipient once, but no address of the user', () => {
  expect(answer('replyAll')).toMatchObject({
    to: 'boris@example.org, vera@example.org',
    cc: 'gleb@example.org',
  });
  const sentByMe = { from: people('anna@example.test')[0] ?? received.from, cc: [] };
  expect(answer('replyAll', sentByMe)).toMatchObject({ to: 'vera@example.org', cc: '' });
  expect(answer('reply', sentByMe).to).toBe('vera@example.org');
  const fromOtherMailbox = { from: people('studio@example.test')[0] ?? received.from };
  expect(answer('reply', fromOtherMailbox).to).toBe('studio@example.test');
});

test('a forwarded letter names its sender and starts a new conversation', () => {
  const draft = answer('forward');
  expect(draft).toMatchObject({ to: '', subject: 'Fwd: Смета' });
  expect(draft.text).toBe(
    [
      '\n\nПересылаемое письмо',
      'От: Борис <boris@example.org>',
      'Дата: 05.03.2026, 14:07:09',
      'Тема: Смета',
      'Кому: anna@example.test, vera@example.org',
      '\nДобрый день!\nСмета во вложении.',
    ].join('\n'),
  );
  expect(draft).not.toHaveProperty('references');
});

test.each([
  ['reply', 'RE: Смета', 'RE: Смета'],
  ['reply', 'Ответ: Смета', 'Re: Ответ: Смета'],
  ['reply', 'отв: Смета', 'отв: Смета'],
  ['forward', 'Пер: Смета', 'Пер: Смета'],
  ['forward', '', 'Fwd: '],
  ['forward', 'я'.repeat(998), `Fwd: ${'я'.repeat(993)}`],
] as const)('%s of "%s" has its subject marked once', (mode, subject, expected) => {
  expect(answer(mode, { subject }).subject).toBe(expected);
});

test('a reply has room above a quote of any length', () => {
  const text = 'длинная строка\n'.repeat(60_000);
  for (const mode of ['reply', 'forward'] as const) {
    expect(COMPOSE_TEXT_MAX - (answer(mode, { text }).text?.length ?? 0)).toBeGreaterThanOrEqual(100_000);
  }
});

test('a long conversation keeps its last hundred letters', () => {
  const references = Array.from({ length: 150 }, (_, index) => `<r${index}@x>`);
  const draft = answer('reply', { references });
  expect(draft.references).toHaveLength(100);
  expect(draft.references?.at(-1)).toBe('<3@x>');
  const unnamed = answer('reply', { references: [], inReplyTo: '', messageId: 'no id' });
  expect([unnamed.inReplyTo, unnamed.references]).toEqual([undefined, undefined]);
});
