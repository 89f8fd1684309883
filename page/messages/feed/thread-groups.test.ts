/*
 * Checks that groupMessageThreads recounts conversations when a message is marked read, gains a
 * reference or leaves the list.
 */
import { expect, test } from 'vitest';
import { listedMessage } from '../../testing/listed-message.ts';
import { groupMessageThreads } from './thread-groups.ts';

test('the sizes of conversations follow the list as messages are marked, arrive and leave', () => {
  const first = listedMessage(1);
  const answer = listedMessage(2, { inReplyTo: first.messageId });
  const other = listedMessage(3);
  const sizes = (...messages: (typeof first)[]) =>
    groupMessageThreads(messages).map(({ read, threadCount = 1 }) =>
      read ? `${threadCount}, read` : threadCount,
    );
  expect(sizes(other, answer, first)).toEqual([1, 2, 2]);
  // Only the read flag differs from the call before, so the sizes stay while the new copy shows
  // its own flag.
  expect(sizes(other, { ...answer, read: true }, first)).toEqual([1, '2, read', 2]);
  expect(sizes({ ...other, references: [first.messageId] }, answer, first)).toEqual([3, 3, 3]);
  expect(sizes(other, first)).toEqual([1, 1]);
});
