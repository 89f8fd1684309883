import type { ListPosition, MailListQuery, SearchFilters } from '../../shared/mail/listing.ts';
import { isUid, isUidValidity, type MessageRef } from '../../shared/mail/message.ts';
import { searchDay } from '../../shared/mail/search-day.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { isIdentifier, isLine, matches } from '../../shared/text.ts';
import { UserError } from '../../shared/user-error.ts';
import type { MailSearch } from '../mail/access/mail-access.ts';
import { validMessageRef } from './message-reference.ts';

const DAY_MS = 86_400_000;
const MAX_VERIFIED = 1000;

/** Returns where `key` continues; undefined at the newest message, null if everything has been listed. */
export function accountPosition(cursor: JsonRecord, key: string): ListPosition | null | undefined {
  if (!Object.hasOwn(cursor, key)) return undefined;
  const value = cursor[key];
  if (value === null) return null;
  if (!isListPosition(value)) throw new UserError('Некорректная позиция в почтовом ящике.');
  const position: ListPosition = { beforeUid: value.beforeUid, uidValidity: value.uidValidity };
  if (value.pageToken !== undefined) position.pageToken = value.pageToken;
  if (value.beforeDate !== undefined) position.beforeDate = value.beforeDate;
  return position;
}

function isListPosition(value: unknown): value is ListPosition {
  if (!isRecord(value)) return false;
  const { beforeUid, uidValidity, beforeDate, pageToken } = value;
  return (
    isUid(beforeUid) &&
    matches(uidValidity, /^\d{0,20}$/) &&
    (beforeDate === undefined ||
      (typeof beforeDate === 'string' &&
        beforeDate.length <= 48 &&
        Number.isFinite(Date.parse(beforeDate)))) &&
    (pageToken === undefined || matches(pageToken, /^[!-~]{1,4096}$/))
  );
}

/** Returns undefined if the list shows every message. */
export function normalizeSearch(input: MailListQuery): MailSearch | undefined {
  const { query, unreadOnly, starredOnly, filters } = input;
  const exactSender = normalizeExactSender(input.exactSender);
  const search: MailSearch = {
    ...(query && { query }),
    ...(unreadOnly === true && { unreadOnly }),
    ...(starredOnly === true && { starredOnly }),
    ...(exactSender && { exactSender }),
    ...normalizeSearchFilters(filters),
  };
  return Object.keys(search).length > 0 ? search : undefined;
}

function normalizeSearchFilters(filters: SearchFilters | undefined): MailSearch {
  if (!filters) return {};
  if (!isRecord(filters) || (filters.from !== undefined && !isLine(filters.from, 320))) {
    throw new UserError('Некорректные фильтры поиска.');
  }
  const since = searchDay(filters.since);
  const until = searchDay(filters.until);
  if (since && until && since > until) throw new UserError('Дата начала позже даты окончания.');
  const from = filters.from?.trim();
  return {
    ...(from && { from }),
    ...(since && { since }),
    ...(until && { before: new Date(until.getTime() + DAY_MS) }),
    ...(filters.attachmentsOnly === true && { attachmentsOnly: true }),
  };
}

function normalizeExactSender(sender: unknown): string | undefined {
  if (sender === undefined) return undefined;
  if (!isLine(sender, 320) || sender.trim() === '') throw new UserError('Некорректный адрес отправителя.');
  return sender.trim().toLowerCase();
}

/** Returns the messages whose state each account must check, without duplicates. */
export function verificationMessages(
  messages: unknown,
  canVerify: (ref: MessageRef) => boolean,
): Map<string, MessageRef[]> {
  const byAccount = new Map<string, MessageRef[]>();
  if (messages === undefined) return byAccount;
  if (!Array.isArray(messages) || messages.length > MAX_VERIFIED) {
    throw new UserError('Выберите не более 1000 писем для проверки.');
  }
  const seen = new Set<string>();
  for (const ref of messages) {
    if (!validMessageRef(ref) || !isUidValidity(ref.uidValidity)) {
      throw new UserError('Некорректная ссылка на письмо для проверки.');
    }
    const { accountId, folder, uidValidity, uid } = ref;
    const key = JSON.stringify([accountId, folder, uidValidity, uid]);
    if (seen.has(key) || !canVerify(ref)) continue;
    seen.add(key);
    const group = byAccount.get(accountId) ?? [];
    group.push({ accountId, folder, uidValidity, uid });
    byAccount.set(accountId, group);
  }
  return byAccount;
}

export function validateGmailHistory(history: unknown): Map<string, string> {
  if (history === undefined) return new Map();
  const entries = isRecord(history) ? Object.entries(history) : undefined;
  if (!entries || entries.length > 1000 || !entries.every(isHistoryEntry)) {
    throw new UserError('Некорректная позиция истории Gmail.');
  }
  return new Map(entries);
}

function isHistoryEntry(entry: [string, unknown]): entry is [string, string] {
  return isIdentifier(entry[0]) && matches(entry[1], /^[1-9]\d{0,19}$/);
}
