import type { MailListQuery, SearchFilters } from '../../shared/mail/listing.ts';
import type { SearchCriteria } from '../../shared/search/saved-search.ts';

/** The criteria that the options dialog and the quick filters can change. */
export type SearchOptions = Pick<
  SearchCriteria,
  'allFolders' | 'from' | 'since' | 'until' | 'attachmentsOnly' | 'recentDays'
>;
/** Criteria as the page collects them: fields may be empty, missing or off. */
export type LooseSearchCriteria = { folder: string } & {
  [Field in Exclude<keyof SearchCriteria, 'folder'>]?:
    | SearchCriteria[Field]
    | (SearchCriteria[Field] extends true | undefined ? boolean : never)
    | undefined;
};

const DAY_MS = 24 * 60 * 60 * 1000;

/** The canonical form: fixed order, no empty members, and `recentDays` instead of the last 7 days' dates. */
export function normalizeSearchCriteria(criteria: LooseSearchCriteria): SearchCriteria {
  const recent = criteria.recentDays === 7;
  const fields = {
    folder: criteria.folder,
    accountId: criteria.accountId,
    groupId: criteria.groupId,
    exactFolder: criteria.exactFolder,
    query: criteria.query?.trim(),
    allFolders: criteria.allFolders,
    unreadOnly: criteria.unreadOnly,
    from: criteria.from?.trim(),
    since: recent ? undefined : criteria.since,
    until: recent ? undefined : criteria.until,
    attachmentsOnly: criteria.attachmentsOnly,
    recentDays: recent ? 7 : undefined,
  };
  const present = Object.entries(fields).filter(([name, value]) => name === 'folder' || value);
  return Object.fromEntries(present) as SearchCriteria;
}

/** Equal searches have equal keys. */
export function criteriaKey(criteria: LooseSearchCriteria): string {
  return JSON.stringify(normalizeSearchCriteria(criteria));
}

function isStarredPseudoFolder({ folder, exactFolder }: LooseSearchCriteria): boolean {
  return folder === 'starred' && !exactFolder;
}

/** A search can be saved only if it asks for more than a folder. */
export function hasSearchCriteria(criteria: LooseSearchCriteria): boolean {
  const { folder, accountId, groupId, exactFolder, ...search } = normalizeSearchCriteria(criteria);
  return Object.keys(search).length > 0 || isStarredPseudoFolder(criteria);
}

export function savedSearchOptions(criteria: LooseSearchCriteria): SearchOptions {
  const { folder, accountId, groupId, exactFolder, query, unreadOnly, ...options } =
    normalizeSearchCriteria(criteria);
  return options;
}

/**
 * The request for these criteria. The last 7 days are counted in UTC and have no end: east of Greenwich the newest letters
 * of a day that has just begun would be missing.
 */
export function buildListQuery(criteria: LooseSearchCriteria, now = new Date()): MailListQuery {
  const { folder, from, since, until, attachmentsOnly, recentDays, ...rest } =
    normalizeSearchCriteria(criteria);
  const starred = isStarredPseudoFolder(criteria);
  const day = (daysAgo: number) => new Date(now.getTime() - daysAgo * DAY_MS).toISOString().slice(0, 10);
  const filters: SearchFilters = {
    ...(from && { from }),
    ...(since && { since }),
    ...(until && { until }),
    ...(recentDays && { since: day(6) }),
    ...(attachmentsOnly && { attachmentsOnly }),
  };
  return { ...rest, folder: starred ? 'INBOX' : folder, ...(starred && { starredOnly: true }), filters };
}

export function filterSummaryLabel(options: SearchOptions, showAllFolders: boolean): string {
  const parts = [
    showAllFolders && options.allFolders && 'Все папки',
    options.from && `Отправитель: ${options.from}`,
    options.since && `С ${options.since}`,
    options.until && `До ${options.until}`,
  ];
  return parts.filter(Boolean).join(' · ');
}

type QuickFilterKind = 'attachments' | 'recent';

function isQuickFilterOn(options: SearchOptions, kind: QuickFilterKind): boolean {
  return kind === 'attachments' ? options.attachmentsOnly === true : options.recentDays === 7;
}

export function toggleQuickFilterOption(options: SearchOptions, kind: QuickFilterKind): SearchOptions {
  const on = isQuickFilterOn(options, kind);
  if (kind === 'attachments') {
    const { attachmentsOnly, ...others } = options;
    return on ? others : { ...others, attachmentsOnly: true };
  }
  const { recentDays, since, until, ...others } = options;
  return on ? others : { ...others, recentDays: 7 };
}

export function withoutQuickFilters(options: SearchOptions): SearchOptions {
  const { attachmentsOnly, recentDays, ...others } = options;
  return others;
}

export const SAVED_SEARCH_NAME_MAX = 80;

/** A name to suggest, from the first criterion that is set. */
export function defaultSavedSearchName(criteria: LooseSearchCriteria): string {
  const { query, from, unreadOnly, attachmentsOnly, recentDays, since, until, allFolders } =
    normalizeSearchCriteria(criteria);
  if (query) return query.slice(0, SAVED_SEARCH_NAME_MAX);
  if (from) return `От ${from}`.slice(0, SAVED_SEARCH_NAME_MAX);
  if (unreadOnly) return 'Непрочитанные';
  if (attachmentsOnly) return 'С вложениями';
  if (recentDays) return 'За последние 7 дней';
  if (since && until) return since === until ? `За ${since}` : `С ${since} по ${until}`;
  if (since) return `С ${since}`;
  if (until) return `До ${until}`;
  if (isStarredPseudoFolder(criteria)) return 'Избранное';
  return allFolders ? 'По всем папкам' : 'Поиск писем';
}
