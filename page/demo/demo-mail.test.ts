import { expect, test } from 'vitest';
import type { SearchFilters } from '../../shared/mail/listing.ts';
import { messageRef } from '../model/message-keys.ts';
import { applyDemoBatch, matchesDemoFilter } from './demo-mail.ts';
import { demoMessages } from './demo-messages.ts';

test('archiving in the demo can be undone, and a message that is gone is reported', () => {
  const [first] = demoMessages;
  if (!first) throw new Error('The demo is empty');
  const archived = applyDemoBatch(demoMessages, [{ ...messageRef(first), action: 'archive' }]);
  expect(archived.messages[0]?.folder).toBe('Archive');
  const [result] = archived.results;
  if (!result?.undo) throw new Error('No way back');
  expect(applyDemoBatch(archived.messages, [result.undo]).messages).toEqual(demoMessages);
  expect(applyDemoBatch(demoMessages, [result.undo]).results).toEqual([
    { missing: true, error: 'Письмо уже отсутствует в папке.' },
  ]);
});

test.each<{ query?: string; filters?: SearchFilters; found: number[] }>([
  { query: ' каталога ', found: [2] },
  { query: 'ANNA@galereya', found: [1, 2, 3, 4, 5, 6, 7, 8] },
  { query: 'набережной', found: [4] },
  { filters: { from: 'глеб' }, found: [1, 7] },
  { filters: { attachmentsOnly: true }, found: [] },
  { filters: { until: '2000-01-01' }, found: [] },
])('the demo finds $found for "$query" with $filters', ({ query = '', filters = {}, found }) => {
  const matching = demoMessages.filter((message) => matchesDemoFilter(message, query, filters));
  expect(matching.map(({ uid }) => uid)).toEqual(found);
});
