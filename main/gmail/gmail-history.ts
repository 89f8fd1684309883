import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { GmailChangesPage } from '../archive/gmail/archive-source.ts';
import type { AskGmail } from './gmail-client.ts';
import { gmailError, invalidResponse } from './gmail-errors.ts';
import { isGmailId, isHistoryId, isLaterHistory, isPageToken } from './gmail-values.ts';

const RECORDS_PER_PAGE = 25;
const FIELDS =
  'historyId,nextPageToken,history(id,messagesAdded(message(id)),messagesDeleted(message(id)),' +
  'labelsAdded(message(id),labelIds),labelsRemoved(message(id),labelIds))';
const CHANGES = ['messagesAdded', 'messagesDeleted', 'labelsAdded', 'labelsRemoved'];

type GmailHistoryPage = GmailChangesPage & {
  /** The ids of messages that are new in the mailbox or the inbox. */
  arrivals: ReadonlySet<string>;
};

export async function currentHistory(ask: AskGmail): Promise<string> {
  const { historyId } = await ask('/profile', { query: { fields: 'historyId' } });
  if (!isHistoryId(historyId)) throw invalidResponse();
  return historyId;
}

/** One page of the mailbox's changes since `start`. */
export async function historyPage(
  ask: AskGmail,
  start: string,
  pageToken?: string | null,
): Promise<GmailHistoryPage> {
  if (!isHistoryId(start)) throw historyExpired();
  const token = archivePageToken(pageToken);
  const query = { startHistoryId: start, pageToken: token, maxResults: RECORDS_PER_PAGE, fields: FIELDS };
  const reply = await ask('/history', { query }).catch((error) => {
    if (errorCode(error) === 'NOT_FOUND') throw historyExpired();
    if (token && errorCode(error) === 'GMAIL_API_INVALID') {
      throw pageExpired('Позиция загрузки истории Gmail устарела.');
    }
    throw error;
  });
  const { historyId, records } = readHistory(reply, start);
  const changes = records.flatMap((record) =>
    CHANGES.flatMap((kind) => changesOf(record, kind).map((change) => readChange(change, kind))),
  );
  return {
    ids: [...new Set(changes.map(({ id }) => id))],
    arrivals: new Set(changes.filter(({ isArrival }) => isArrival).map(({ id }) => id)),
    historyId,
    nextPageToken: nextArchivePage(reply, token),
  };
}

function readChange({ message, labelIds }: JsonRecord, kind: string) {
  const id = isRecord(message) ? message.id : undefined;
  if (!isGmailId(id)) throw invalidResponse();
  const has = (label: string) => Array.isArray(labelIds) && labelIds.includes(label);
  const isArrival =
    kind === 'messagesAdded' ||
    (kind === 'labelsAdded' && has('INBOX')) ||
    // A message in the trash may keep its INBOX label. When it is restored, this removal is the only sign of it.
    (kind === 'labelsRemoved' && (has('TRASH') || has('SPAM')));
  return { id, isArrival };
}

type HistoryRecord = JsonRecord & { id: string };

/** The records of a history reply. None may be later than the reply's own `historyId`. */
export function readHistory({ historyId, history = [] }: JsonRecord, start: string) {
  if (!isHistoryId(historyId) || isLaterHistory(start, historyId) || !Array.isArray(history)) {
    throw invalidResponse();
  }
  const isSound = (record: unknown): record is HistoryRecord =>
    isRecord(record) && isHistoryId(record.id) && !isLaterHistory(record.id, historyId);
  if (!history.every(isSound)) throw invalidResponse();
  return { historyId, records: history as HistoryRecord[] };
}

/** The changes of one kind in a record. Gmail leaves out empty lists. */
export function changesOf(record: HistoryRecord, kind: string): JsonRecord[] {
  const changes = record[kind] ?? [];
  if (!Array.isArray(changes) || !changes.every(isRecord)) throw invalidResponse();
  return changes;
}

const historyExpired = () =>
  gmailError('История Gmail требует повторной синхронизации.', 'GMAIL_HISTORY_EXPIRED');
export const pageExpired = (text = 'Позиция загрузки архива Gmail устарела.') =>
  gmailError(text, 'GMAIL_ARCHIVE_PAGE_EXPIRED');

/** Checks a page token from a stored position. */
export function archivePageToken(pageToken: string | null | undefined): string | undefined {
  const token = pageToken ?? undefined;
  if (token !== undefined && !isPageToken(token)) throw pageExpired();
  return token;
}

/** Null after the last page. A page that names itself as the next one is refused, because it would never end. */
export function nextArchivePage({ nextPageToken }: JsonRecord, requested: string | undefined): string | null {
  if (nextPageToken === undefined) return null;
  if (!isPageToken(nextPageToken) || nextPageToken === requested) throw invalidResponse();
  return nextPageToken;
}
