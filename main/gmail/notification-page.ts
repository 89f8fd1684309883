import type { MailAccount } from '../../shared/accounts/account.ts';
import { matches } from '../../shared/text.ts';
import { errorCode } from '../../shared/user-error.ts';
import { parallelMap } from '../kit/waiting/parallel-map.ts';
import type { InboxNotificationPage, InboxPosition } from '../mail/access/mail-access.ts';
import { INBOX, inArchiveFolder } from './gmail-folders.ts';
import { changesOf, currentHistory, nextArchivePage, readHistory } from './gmail-history.ts';
import { type GmailMessage, getMetadata, METADATA_AT_ONCE, messageSummary } from './gmail-message.ts';
import type { BeginOperation, GmailOperation } from './gmail-operation.ts';
import { isGmailId, isHistoryId, isLaterHistory, isPageToken } from './gmail-values.ts';

const RECORDS_PER_PAGE = 25;
const FIELDS = 'historyId,nextPageToken,history(id,messagesAdded(message(id)))';

/** Gmail has no highest UID to continue from. Everything up to `historyId` has been reported. */
type GmailNotificationCursor = InboxPosition & {
  historyId: string;
  /** Set while one check spans several pages: the history id where it started, and its next page. */
  startHistoryId?: string;
  pageToken?: string;
};
type Options = { includeRead?: boolean; signal?: AbortSignal };

/**
 * The messages that arrived in the inbox since `position`. If Gmail's history no longer reaches back that far, the
 * gap is skipped silently.
 */
export async function inboxNotificationPage(
  begin: BeginOperation,
  account: MailAccount,
  position: Partial<GmailNotificationCursor> = {},
  { includeRead = false, signal }: Options = {},
): Promise<InboxNotificationPage> {
  const operation = await begin(account, { signal });
  const { ask, numbers } = operation;
  const cursor = (historyId: string): GmailNotificationCursor => ({
    uid: 0,
    uidValidity: numbers.epoch,
    historyId,
  });
  const { historyId: known, uidValidity } = position;
  const listing =
    uidValidity === numbers.epoch && isHistoryId(known)
      ? await addedSince(operation, { ...position, historyId: known })
      : undefined;
  if (!listing || !isHistoryId(known)) {
    const head = cursor(await currentHistory(ask));
    return { position: head, head, messages: [] };
  }

  const { reply, start, requested } = listing;
  const { historyId, records } = readHistory(reply, known);
  const { last, added } = additions(records, known);
  const read = await parallelMap([...added.keys()], METADATA_AT_ONCE, (id) => getMetadata(ask, id));
  const isNews = (message: GmailMessage | null): message is GmailMessage =>
    // A message deleted on another device may still have its INBOX label.
    message !== null &&
    inArchiveFolder(message.labelIds, INBOX) &&
    (includeRead || message.labelIds.includes('UNREAD'));
  const news = read.filter(isNews);
  const uids = numbers.assign(news.map(({ id }) => id));

  const head = cursor(historyId);
  const pageToken = nextArchivePage(reply, requested);
  // Changes made while the history is read may be on none of its pages, so the next check continues after the last record.
  const end = requested ? cursor(last) : head;
  return {
    position: pageToken ? { ...cursor(last), startHistoryId: start, pageToken } : end,
    head,
    messages: news.map((message) => ({
      ...messageSummary(operation, INBOX, message, uids.get(message.id)),
      historyId: added.get(message.id),
      ...arrivalOf(message),
    })),
  };
}

/** The last history record that mentions each message, and the last record of all. */
function additions(records: ReturnType<typeof readHistory>['records'], known: string) {
  const added = new Map<string, string>();
  let last = known;
  for (const record of records) {
    const changes = changesOf(record, 'messagesAdded');
    if (!isLaterHistory(record.id, last)) continue;
    last = record.id;
    for (const { message } of changes) {
      const { id } = Object(message) as { id?: unknown };
      if (isGmailId(id)) added.set(id, record.id);
    }
  }
  return { last, added };
}

type KnownCursor = Partial<GmailNotificationCursor> & { historyId: string };

/** The next page of added messages. Undefined if Gmail's history no longer reaches back to the start. */
async function addedSince(
  { ask }: Pick<GmailOperation, 'ask'>,
  { historyId, startHistoryId, pageToken }: KnownCursor,
) {
  const request = async (start: string, requested?: string) => {
    const query = {
      startHistoryId: start,
      pageToken: requested,
      maxResults: RECORDS_PER_PAGE,
      historyTypes: 'messageAdded',
      fields: FIELDS,
    };
    return { reply: await ask('/history', { query }), start, requested };
  };
  try {
    if (isPageToken(pageToken) && isHistoryId(startHistoryId)) {
      return await request(startHistoryId, pageToken).catch((error) => {
        const code = errorCode(error);
        if (code !== 'GMAIL_API_INVALID' && code !== 'NOT_FOUND') throw error;
        return request(historyId);
      });
    }
    return await request(historyId);
  } catch (error) {
    if (errorCode(error) === 'NOT_FOUND') return undefined;
    throw error;
  }
}

function arrivalOf({ internalDate }: GmailMessage): { arrivalAt?: number } {
  if (!matches(internalDate, /^\d+$/)) return {};
  const arrivalAt = Number(internalDate);
  return Number.isSafeInteger(arrivalAt) ? { arrivalAt } : {};
}
