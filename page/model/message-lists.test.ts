import { expect, test } from 'vitest';
import { listedMessage } from '../testing/listed-message.ts';
import { fillMissingPreviews, sortMessageSummaries } from './message-lists.ts';

test('letters with the same time are ordered by account and folder in Russian order, then by UID', () => {
  const inOrder = ['7', '7-e', '70', 'b07d-9a', 'b07d9', 'Ёлка', 'work', 'Work'].flatMap((accountId) =>
    ['Архив', 'ёлка', 'Работа', 'archive', 'INBOX', 'notes', 'notes/2'].flatMap((folder) =>
      [2, 1].map((uid) => ({ ...listedMessage(uid), date: '2026-03-05T09:41:00Z', accountId, folder })),
    ),
  );
  const { compare } = new Intl.Collator('ru');
  const expected = inOrder.toSorted(
    (a, b) => compare(a.accountId, b.accountId) || compare(a.folder, b.folder) || b.uid - a.uid,
  );
  expect(sortMessageSummaries(inOrder.toReversed())).toEqual(expected);
});

test('a row without a preview keeps its known one, but never that of another letter', () => {
  const known = listedMessage(1, { messageId: '<a@x>', preview: 'Добрый день!' });
  const row = { ...known, preview: '' };
  expect(fillMissingPreviews([row], [known])).toEqual([known]);
  const other = { ...row, messageId: '<b@x>' };
  expect(fillMissingPreviews([other], [known])).toEqual([other]);
});
