import { expect, test } from 'vitest';
import type { SearchCriteria } from '../../shared/search/saved-search.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { createSavedSearches } from './saved-searches.ts';

const criteria: SearchCriteria = { folder: 'INBOX', query: 'счёт' };

test.each([
  [{ folder: 'INBOX', unreadOnly: false }, 'Введите запрос или выберите фильтр для сохранения поиска.'],
  [{ folder: 'starred', exactFolder: true }, 'Введите запрос или выберите фильтр для сохранения поиска.'],
  [{ ...criteria, unknown: 1 }, 'Некорректные условия сохранённого поиска.'],
  [{ ...criteria, unreadOnly: 'yes' }, 'Некорректные фильтры сохранённого поиска.'],
  [{ ...criteria, folder: 'drafts' }, 'Локальные черновики не поддерживают сохранённый поиск.'],
  [{ ...criteria, query: 'a\nb' }, 'Некорректное поле: поисковый запрос.'],
  [{ ...criteria, since: '2025-02-30' }, 'Некорректная дата поиска.'],
  [{ ...criteria, since: '2025-02-02', until: '2025-02-01' }, 'Дата начала позже даты окончания.'],
  [
    { ...criteria, since: '2025-02-02', recentDays: 7 },
    'Выберите последние 7 дней или укажите конкретные даты.',
  ],
  [{ ...criteria, accountId: 'gone' }, 'Почтовый аккаунт для поиска не найден.'],
])('an invalid search is not saved (%#)', async (wrong, message) => {
  const profile = createProfileInMemory();
  const { saveMailSearch } = createSavedSearches(profile);
  await expect(saveMailSearch({ name: 'Счета', criteria: wrong as SearchCriteria })).rejects.toThrow(message);
  expect(await profile.load()).not.toHaveProperty('savedSearches');
});

test('up to 30 searches with different names are saved, and removed', async () => {
  const { saveMailSearch, removeMailSearch } = createSavedSearches(createProfileInMemory());
  const starred = { folder: 'starred', attachmentsOnly: false, from: ' ' } as unknown as SearchCriteria;
  const [first] = await saveMailSearch({ name: ' Счета ', criteria: starred });
  expect(first).toMatchObject({ name: 'Счета', criteria: { folder: 'starred' } });
  await expect(saveMailSearch({ name: 'СЧЕТА', criteria })).rejects.toThrow(
    'Поиск с таким названием уже существует.',
  );
  for (let count = 2; count <= 30; count += 1) await saveMailSearch({ name: `Поиск ${count}`, criteria });
  await expect(saveMailSearch({ name: 'Ещё', criteria })).rejects.toThrow(
    'Можно сохранить не более 30 поисков.',
  );
  expect(await removeMailSearch(first?.id ?? '')).toHaveLength(29);
});
