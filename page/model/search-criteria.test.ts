import { expect, test } from 'vitest';
import {
  buildListQuery,
  criteriaKey,
  defaultSavedSearchName,
  hasSearchCriteria,
  type LooseSearchCriteria,
  normalizeSearchCriteria,
  toggleQuickFilterOption,
} from './search-criteria.ts';

const inbox = { folder: 'INBOX' };

test('equal searches have the same form, regardless of empty fields and their order', () => {
  const loose: LooseSearchCriteria = {
    query: '  ',
    unreadOnly: false,
    ...inbox,
    recentDays: 7,
    since: '2024-01-01',
  };
  expect(normalizeSearchCriteria(loose)).toEqual({ folder: 'INBOX', recentDays: 7 });
  expect(criteriaKey(loose)).toBe(criteriaKey({ recentDays: 7, from: '', ...inbox }));
  expect(hasSearchCriteria({ ...inbox, query: ' ' })).toBe(false);
  expect(hasSearchCriteria({ folder: 'starred' })).toBe(true);
  expect(hasSearchCriteria({ folder: 'starred', exactFolder: true })).toBe(false);
});

test('a search is sent with the right days and folder', () => {
  const recent = (now: string) => buildListQuery({ ...inbox, recentDays: 7 }, new Date(now)).filters;
  expect(recent('2024-03-10T01:00Z')).toEqual({ since: '2024-03-04' });
  expect(recent('2024-03-01T23:00Z')).toEqual({ since: '2024-02-24' });
  expect(buildListQuery({ folder: 'starred' })).toMatchObject({ folder: 'INBOX', starredOnly: true });
  expect(buildListQuery({ folder: 'starred', exactFolder: true })).toEqual({
    folder: 'starred',
    exactFolder: true,
    filters: {},
  });
});

test('the last seven days and chosen dates replace each other', () => {
  const dated = { from: 'анна', since: '2024-01-01', until: '2024-02-01' };
  const recent = toggleQuickFilterOption(dated, 'recent');
  expect(recent).toEqual({ from: 'анна', recentDays: 7 });
  expect(toggleQuickFilterOption(recent, 'recent')).toEqual({ from: 'анна' });
});

test.each<[Partial<LooseSearchCriteria>, string]>([
  [{ query: 'ж'.repeat(100), from: 'анна' }, 'ж'.repeat(80)],
  [{ from: 'анна', unreadOnly: true }, 'От анна'],
  [{ since: '2024-01-01', until: '2024-01-01' }, 'За 2024-01-01'],
  [{ since: '2024-01-01', until: '2024-01-02' }, 'С 2024-01-01 по 2024-01-02'],
  [{ folder: 'starred' }, 'Избранное'],
  [{ allFolders: true }, 'По всем папкам'],
])('a search for %o is called "%s"', (criteria, name) => {
  expect(defaultSavedSearchName({ ...inbox, ...criteria })).toBe(name);
});
