import { accountGroupId } from '../accounts/account-group.ts';
import { isFolderPath } from '../mail/message.ts';
import { searchDay } from '../mail/search-day.ts';
import { hasOnly, isRecord, type JsonRecord, unlessRefused } from '../records.ts';
import { cutText, isIdentifier, isLine, isLowerCaseUuid } from '../text.ts';
import { UserError } from '../user-error.ts';

/** The stored criteria of a search: empty fields are missing, and a flag is set only if true. */
export type SearchCriteria = {
  folder: string;
  accountId?: string;
  groupId?: string;
  exactFolder?: true;
  allFolders?: true;
  unreadOnly?: true;
  attachmentsOnly?: true;
  query?: string;
  from?: string;
  since?: string;
  until?: string;
  recentDays?: 7;
};

export type SavedSearch = { id: string; name: string; criteria: SearchCriteria };

export const MAX_SEARCHES = 30;
const MAX_SEARCH_NAME = 80;
const FLAGS = ['exactFolder', 'allFolders', 'unreadOnly', 'attachmentsOnly'] as const;
const TEXTS = {
  query: { label: 'поисковый запрос', max: 300 },
  from: { label: 'отправитель', max: 320 },
  since: { label: 'дата начала', max: 10 },
  until: { label: 'дата окончания', max: 10 },
} as const;
const FIELDS = ['folder', 'accountId', 'groupId', 'recentDays', ...FLAGS, ...Object.keys(TEXTS)];

/** Returns the stored searches that are valid. */
export function publicSavedSearches(value: unknown): SavedSearch[] {
  const searches = new Map<string, SavedSearch>();
  for (const entry of Array.isArray(value) ? value : []) {
    const search = readSavedSearch(entry);
    if (search && !searches.has(search.id)) searches.set(search.id, search);
    if (searches.size === MAX_SEARCHES) break;
  }
  return [...searches.values()];
}

export function searchName(value: unknown): string {
  const name = readText(value, 'название поиска', MAX_SEARCH_NAME);
  if (!name) throw new UserError('Введите название поиска.');
  return name;
}

/** Returns whether two names look the same, apart from letter case and Unicode composition. */
export function sameSearchName(first: string, second: string): boolean {
  const key = (name: string) => name.normalize('NFC').toLowerCase();
  return key(first) === key(second);
}

/** Adds a number to a name that two computers have given to different searches. */
export function withOwnNames(searches: readonly SavedSearch[]): SavedSearch[] {
  const kept: SavedSearch[] = [];
  const find = (name: string) => kept.find((other) => sameSearchName(other.name, name));
  for (const search of searches) {
    if (JSON.stringify(find(search.name)?.criteria) === JSON.stringify(search.criteria)) continue;
    let { name } = search;
    for (let number = 2; find(name); number += 1) {
      const ending = ` (${number})`;
      name = cutText(search.name, MAX_SEARCH_NAME - ending.length) + ending;
    }
    kept.push({ ...search, name });
  }
  return kept;
}

export function searchCriteria(value: unknown): SearchCriteria {
  if (!isRecord(value) || !hasOnly(value, FIELDS)) {
    throw new UserError('Некорректные условия сохранённого поиска.');
  }
  const { folder, accountId, groupId, recentDays } = value;
  if (!isFolderPath(folder)) throw new UserError('Некорректная папка поиска.');
  if (accountId !== undefined && !isIdentifier(accountId)) {
    throw new UserError('Некорректный почтовый аккаунт.');
  }
  if (groupId !== undefined && accountId !== undefined) {
    throw new UserError('Выберите почтовый аккаунт или группу.');
  }
  const criteria: SearchCriteria = {
    folder,
    ...(accountId !== undefined && { accountId }),
    ...(groupId !== undefined && { groupId: accountGroupId(groupId) }),
    ...readFlags(value),
  };
  if (folder === 'drafts' && !criteria.exactFolder) {
    throw new UserError('Локальные черновики не поддерживают сохранённый поиск.');
  }
  for (const field of Object.keys(TEXTS) as (keyof typeof TEXTS)[]) {
    const text = readText(
      value[field] === undefined ? '' : value[field],
      TEXTS[field].label,
      TEXTS[field].max,
    );
    if (text) criteria[field] = text;
  }
  const [since, until] = [searchDay(criteria.since), searchDay(criteria.until)];
  if (since && until && since > until) throw new UserError('Дата начала позже даты окончания.');
  if (recentDays !== undefined) {
    if (recentDays !== 7 || since || until) {
      throw new UserError('Выберите последние 7 дней или укажите конкретные даты.');
    }
    criteria.recentDays = recentDays;
  }
  if (!narrowsTheList(criteria)) {
    throw new UserError('Введите запрос или выберите фильтр для сохранения поиска.');
  }
  return criteria;
}

function narrowsTheList({ folder, accountId, groupId, exactFolder, ...filters }: SearchCriteria): boolean {
  return Object.keys(filters).length > 0 || (folder === 'starred' && !exactFolder);
}

function readFlags(value: JsonRecord): Partial<Record<(typeof FLAGS)[number], true>> {
  const given = FLAGS.filter((flag) => value[flag] !== undefined);
  if (!given.every((flag) => typeof value[flag] === 'boolean')) {
    throw new UserError('Некорректные фильтры сохранённого поиска.');
  }
  return Object.fromEntries(given.filter((flag) => value[flag]).map((flag) => [flag, true]));
}

function readText(value: unknown, label: string, max: number): string {
  if (!isLine(value, max)) throw new UserError(`Некорректное поле: ${label}.`);
  return value.trim();
}

function readSavedSearch(entry: unknown): SavedSearch | undefined {
  if (!isRecord(entry) || !hasOnly(entry, ['id', 'name', 'criteria'])) return undefined;
  const { id, name, criteria } = entry;
  if (!isLowerCaseUuid(id)) return undefined;
  return unlessRefused(() => ({ id, name: searchName(name), criteria: searchCriteria(criteria) }));
}
