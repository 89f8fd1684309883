import { expect, test } from 'vitest';
import { listedMessage } from '../../testing/listed-message.ts';
import { threadCountLabel } from './message-indicators.tsx';
import { shownPreview, shownSender } from './row-texts.ts';

const anna = { name: 'Анна', address: 'anna@example.com' };

test.each([
  { from: anna, query: 'анна', shown: { text: 'Анна' } },
  { from: anna, query: 'example', shown: { text: 'anna@example.com', tooltip: 'Анна <anna@example.com>' } },
  { from: { name: '', address: 'a@b.c' }, query: 'a@', shown: { text: 'a@b.c' } },
  { from: { name: '', address: '' }, query: '', shown: { text: 'Неизвестный отправитель' } },
])('a search for "$query" shows the sender as $shown.text', ({ from, query, shown }) => {
  expect(shownSender(from, query, '')).toEqual(shown);
});

test('a row shows the search match, or else the beginning of the letter', () => {
  const message = {
    ...listedMessage(1, { preview: 'Начало письма', to: [anna] }),
    text: 'Всё письмо со сметой',
  };
  expect(shownPreview(message, 'смет', true)).toEqual({ text: 'Всё письмо со сметой', isHit: true });
  expect(shownPreview(message, 'anna@', false)).toEqual({ text: 'Кому: anna@example.com', isHit: true });
  expect(shownPreview(message, 'нет такого', false)).toEqual({ text: 'Начало письма', isHit: false });
  expect(shownPreview(message, '', true)).toBeUndefined();
});

test('the size of a conversation is described in words', () => {
  const labels = [undefined, 1, 3, 21].map((count) => threadCountLabel(count, false));
  expect(labels).toEqual(['', '', 'В цепочке 3 письма', 'В цепочке 21 письмо']);
  expect(threadCountLabel(2, true)).toBe('В цепочке не менее 2 писем');
});
