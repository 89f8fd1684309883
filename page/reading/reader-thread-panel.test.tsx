/*
 * Tests the conversation panel against a bridge whose answers are settled by hand, and the
 * displayed count against a table of cases. The first test takes one rendered panel through a late
 * answer, a move within the conversation, a failed reload and a move to another conversation. Its
 * steps depend on their order, because answers are picked by the number of the request.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { MessageSummary, ThreadListing } from '../../shared/mail/message.ts';
import { countHint, shownThreadCount } from '../messages/feed/thread-count.ts';
import { listedMessage } from '../testing/listed-message.ts';
import { ReaderThreadPanel } from './reader-thread-panel.tsx';

test('a conversation stays open while its letters are read, and keeps its list if reloading fails', async () => {
  const answers: PromiseWithResolvers<ThreadListing>[] = [];
  const listThread = () => {
    const answer = Promise.withResolvers<ThreadListing>();
    answers.push(answer);
    return answer.promise;
  };
  Object.assign(window, { velmora: { listThread } });
  // Some letters have dates that can't be parsed.
  const [first, second, other] = [1, 2, 3].map((uid) => listedMessage(uid, { date: 'вчера' })) as [
    MessageSummary,
    MessageSummary,
    MessageSummary,
  ];
  const opened: number[] = [];
  const panel = (message: MessageSummary) => (
    <ReaderThreadPanel
      message={message}
      summary={message}
      reading={false}
      onOpen={({ uid }) => opened.push(uid)}
    />
  );
  const { rerender } = await render(panel(first));
  const toggle = page.getByRole('button', { name: 'Переписка' });
  const letter = (uid: number) => page.getByRole('listitem').filter({ hasText: `Письмо ${uid}` });

  // Open, close, open: the two openings send requests 0 and 1, and closing sends none.
  await toggle.click();
  await toggle.click();
  await toggle.click();
  // Belongs to the opening that was closed again, so the panel has to ignore it.
  answers[0]?.resolve({ messages: [other], partial: false });
  answers[1]?.resolve({ messages: [first, second], partial: false });
  await letter(2).getByRole('button').click();
  await letter(1).getByRole('button').click();
  // Letter 1 is the open one, so the click on it is not reported.
  expect(opened).toEqual([2]);

  // Letter 2 is in the loaded list, so the panel stays open although its message has changed.
  await rerender(panel(second));
  await expect.element(letter(1)).toBeVisible();
  // Closing and reopening sends request 2, whose failure must leave the old list standing beside
  // the error.
  await toggle.click();
  await toggle.click();
  answers[2]?.reject(new Error('Нет связи'));
  await expect.element(page.getByRole('alert')).toHaveTextContent('Нет связи');
  await expect.element(letter(1)).toBeVisible();

  // Letter 3 is not in the list of 1 and 2, so it counts as another conversation.
  await rerender(panel(other));
  await expect.element(toggle).toHaveAttribute('aria-expanded', 'false');
});

// The pair in listed is the row's count and whether that count is partial; found and partial
// describe the loaded result. A complete result of 3 beats a partial 2, but a partial 5 does not
// lower a listed 6.
test.each([
  {
    name: 'the list knows exactly, and has learnt more since',
    listed: [4, false],
    found: 3,
    partial: false,
    count: 4,
  },
  { name: 'everything was found', listed: [2, true], found: 3, partial: false, count: 3 },
  { name: 'more was found than is loaded', listed: [2, true], found: 5, partial: true, count: 5 },
  { name: 'less was found than is loaded', listed: [6, true], found: 5, partial: true, count: 6 },
])('when $name, the conversation counts $count', ({ listed, found, partial, count }) => {
  const [threadCount, threadCountPartial] = listed as [number, boolean];
  const reference = listedMessage(1, { threadCount, threadCountPartial });
  const messages = Array.from({ length: found }, (_, uid) => listedMessage(uid));
  // Stands for the row as it was when the conversation was loaded. In the first case the row has
  // since gone from a partial 2 to an exact 4.
  const hint = countHint(listedMessage(1, { threadCount: 2, threadCountPartial: true }));
  expect(shownThreadCount(reference, { result: { messages, partial }, hint }).count).toBe(count);
});
