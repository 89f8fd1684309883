/*
 * Runs generated mail through mailparser and compares the parsed fields with what the generators
 * promise. Conversations are checked as whole threads, the handmade notices through a single
 * sample.
 */
import { simpleParser } from 'mailparser';
import { expect, test } from 'vitest';
import { conversations } from './conversations.ts';
import { conversationSources } from './letter.ts';
import { notices } from './notices.ts';

test('letters arrive in the past, and each answers the one before it', async () => {
  const now = new Date('2026-03-05T00:10:00');
  for (const conversation of conversations) {
    const sources = await conversationSources(conversation, now);
    const letters = await Promise.all(sources.map(({ source }) => simpleParser(source)));
    // Appending `now` makes a letter dated in the future break the sorted order, and a missing
    // date counts as 0.
    const dates = [...letters.map(({ date }) => date?.getTime() ?? 0), now.getTime()];
    expect(dates, conversation.subject).toEqual(dates.toSorted((one, other) => one - other));
    expect(letters.slice(1).map(({ inReplyTo }) => inReplyTo)).toEqual(
      letters.slice(0, -1).map(({ messageId }) => messageId),
    );
  }
});

test('a notice written by hand reads like any other letter', async () => {
  // Notice 1 picks the second machine (1 % 4 = 1) and lies 47 minutes before noon, hence 11:13.
  const [notice] = notices(1, new Date('2026-03-05T12:00:00Z'));
  expect(await simpleParser(Buffer.from(notice?.source ?? ''))).toMatchObject({
    from: { value: [{ name: 'Сторож сайта', address: 'robot@alievkod.example' }] },
    subject: 'Сайт работает, всё спокойно',
    text: 'Проверка № 1. Страниц 214, ошибок 0.\n',
    date: new Date('2026-03-05T11:13:00Z'),
  });
});
