import type { MessageSummary } from '../../../shared/mail/message.ts';
import { UserError } from '../../../shared/user-error.ts';
import { requireUid } from './archive-keys.ts';
import type { ListPlace, ListStep } from './index/message-reading.ts';
import { QUERY_BATCH } from './index/schema.ts';
import type { ArchivePageOptions } from './mail-archive.ts';

const DEFAULT_LIMIT = 60;
const MAX_LIMIT = 100;

/** Collects a page in several steps. It looks for one message more, to know whether another page follows. */
export async function gatherPage(
  { beforeUid, beforeDate, limit = DEFAULT_LIMIT, matches }: ArchivePageOptions,
  listBefore: (place: ListPlace | null, count: number) => Promise<ListStep>,
): Promise<{ messages: MessageSummary[]; hasMore: boolean }> {
  if (!Number.isInteger(limit) || limit < 1 || limit > MAX_LIMIT) {
    throw new UserError('Некорректный размер страницы архива.');
  }
  const messages: MessageSummary[] = [];
  let place = startOf(beforeUid, beforeDate);
  do {
    const step = await listBefore(place, matches ? QUERY_BATCH : limit + 1);
    for (const summary of JSON.parse(step.messages) as MessageSummary[]) {
      if (matches && !(await matches(summary))) continue;
      messages.push(summary);
      if (messages.length > limit) return { messages: messages.slice(0, limit), hasMore: true };
    }
    place = step.next;
  } while (place);
  return { messages, hasMore: false };
}

function startOf(
  uid: ArchivePageOptions['beforeUid'],
  date: ArchivePageOptions['beforeDate'],
): ListPlace | null {
  const hasUid = uid !== undefined && uid !== null;
  const place = hasUid ? { uid: requireUid(uid) } : null;
  if (date === undefined || date === null) return place;
  const time = typeof date === 'string' ? Date.parse(date) : Number.NaN;
  if (!place || Number.isNaN(time)) throw new UserError('Некорректная дата позиции в архиве.');
  return { ...place, time };
}
