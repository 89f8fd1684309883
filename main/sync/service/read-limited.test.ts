import { expect, test } from 'vitest';
import { readLimited } from './read-limited.ts';

test.each([
  { name: 'a million empty records', json: `[${'{},'.repeat(1_000_000)}{}]`, isRead: false },
  { name: 'a long letter', json: `{"base64":"${'QUJD'.repeat(1_000_000)}"}`, isRead: true },
  {
    name: 'texts full of marks',
    json: JSON.stringify([',{["\\'.repeat(1_000_000), '\\\\', ',,']),
    isRead: true,
  },
])('an answer with $name is read: $isRead', async ({ json, isRead }) => {
  const [outcome] = await Promise.allSettled([readLimited(new Response(json), 10_000_000)]);
  expect(outcome.status).toBe(isRead ? 'fulfilled' : 'rejected');
});
