/*
 * Asks the mail service for a page of messages and stops waiting after a time limit or when the
 * caller aborts. Giving up ends only the wait: a request keeps its place in the pending count
 * until its own promise settles. Live and cache-only requests are counted apart, so a backlog of
 * one kind doesn't block the other.
 */
import type { CursorListing, ListCursor, MailListQuery } from '../../../shared/mail/listing.ts';
import { untilAborted } from '../../../shared/until-aborted.ts';
import type { MailService } from '../../workspace/mail-service.ts';

const LIST_TIMEOUT_MS = 35_000;
const ALL_FOLDERS_TIMEOUT_MS = 55_000;
const CACHE_TIMEOUT_MS = 8_000;
const MAX_PENDING_LIST_REQUESTS = 4;

// Counts requests until the main process answers, even when the page no longer waits.
const pending = { live: 0, cache: 0 };

export async function requestMessageList(
  mail: MailService,
  request: MailListQuery,
  signal: AbortSignal,
): Promise<CursorListing> {
  signal.throwIfAborted();
  const kind = kindOf(request);
  if (pending[kind] >= MAX_PENDING_LIST_REQUESTS) {
    throw new Error(
      'Приложение ещё ждёт ответов на предыдущие запросы. Если ошибка повторяется, перезапустите Velmora Mail.',
    );
  }
  pending[kind] += 1;
  // finally runs on failure as well, so a rejected request also frees its place.
  const answer = mail.listMessages(request).finally(() => {
    pending[kind] -= 1;
  });
  return withinTime(answer, timeLimit(request), signal);
}

const kindOf = ({ cacheOnly }: MailListQuery) => (cacheOnly ? 'cache' : 'live');

function timeLimit({ cacheOnly, allFolders }: MailListQuery): number {
  // cacheOnly is tested first, so a cache-only request over all folders gets 8 seconds, not 55.
  if (cacheOnly) return CACHE_TIMEOUT_MS;
  return allFolders ? ALL_FOLDERS_TIMEOUT_MS : LIST_TIMEOUT_MS;
}

async function withinTime<Answer>(
  answer: Promise<Answer>,
  limit: number,
  signal: AbortSignal,
): Promise<Answer> {
  const late = new AbortController();
  const timer = setTimeout(
    () => late.abort(new Error('Время ожидания списка писем истекло. Повторите попытку.')),
    limit,
  );
  try {
    return await untilAborted(answer, AbortSignal.any([signal, late.signal]));
  } finally {
    clearTimeout(timer);
  }
}

/** Identifies a position in a listing, independent of the order of its scopes. */
export function cursorSignature(cursor: ListCursor): string {
  // Without the sort, { a: 1, b: 2 } and { b: 2, a: 1 } would give different strings.
  return JSON.stringify(Object.entries(cursor).sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0)));
}
