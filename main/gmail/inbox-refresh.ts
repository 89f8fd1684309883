import type { MessageSummary, ObservedMessage } from '../../shared/mail/message.ts';
import { parallelMap } from '../kit/waiting/parallel-map.ts';
import type { MessagePage } from '../mail/access/mail-access.ts';
import { invalidResponse } from './gmail-errors.ts';
import { INBOX, inArchiveFolder } from './gmail-folders.ts';
import { historyPage } from './gmail-history.ts';
import { inboxUnreadCount } from './gmail-listing.ts';
import { flagsOf, getMetadata, messageSummary } from './gmail-message.ts';
import type { GmailOperation } from './gmail-operation.ts';

export const inboxMetadataConcurrency = 2;
const maxInboxHistoryPages = 4;
/** Above this number of changes, a full page takes fewer requests. */
const maxInboxChanges = 60;

type Changes = { changed: Map<string, { hasArrived: boolean }>; historyId: string };

/** The changes in the inbox since `start`. Undefined if there are so many that a full page is better. */
export async function refreshInbox(
  operation: GmailOperation,
  start: string,
  { inboxStatus = false } = {},
): Promise<MessagePage | undefined> {
  const changes = await readChanges(operation, start);
  if (!changes) return undefined;
  const { account, ask, numbers } = operation;
  const changed = [...changes.changed];
  const read = await parallelMap(changed, inboxMetadataConcurrency, ([id, { hasArrived }]) =>
    getMetadata(ask, id, { summary: hasArrived }),
  );
  const known = changed.map(([id]) => numbers.uidFor(id));
  const present = read.map((message) =>
    message && inArchiveFolder(message.labelIds, INBOX) ? message : undefined,
  );
  const arrived = present.filter((message, index) => message && changed[index]?.[1].hasArrived);
  const uids = numbers.assign(arrived.flatMap((message) => message?.id ?? []));

  const messages: MessageSummary[] = arrived.flatMap((message) =>
    message ? messageSummary(operation, INBOX, message, uids.get(message.id)) : [],
  );
  const observed: ObservedMessage[] = known.flatMap((uid, index) => {
    if (uid === undefined) return [];
    const message = present[index];
    const place = { accountId: account.id, folder: INBOX.path, uid, uidValidity: numbers.epoch };
    return message ? { ...place, ...flagsOf(message) } : { ...place, missing: true };
  });
  return {
    messages,
    observed,
    ...(inboxStatus && changed.length > 0 && { inboxUnread: await inboxUnreadCount(operation) }),
    gmailHistoryId: changes.historyId,
    gmailHistoryDelta: true,
  };
}

/** The changed messages that the list contains or should contain, in the order of their first change. */
async function readChanges({ ask, numbers }: GmailOperation, start: string): Promise<Changes | undefined> {
  const changed: Changes['changed'] = new Map();
  const seenTokens = new Set<string>();
  let pageToken: string | null = null;
  /** From the first page, because changes made while later pages are read may be missing from them. */
  let historyId: string | undefined;
  for (let count = 0; count < maxInboxHistoryPages; count += 1) {
    const page = await historyPage(ask, start, pageToken);
    historyId ??= page.historyId;
    for (const id of page.ids) {
      const hasArrived = page.arrivals.has(id) || changed.get(id)?.hasArrived === true;
      if (hasArrived || numbers.uidFor(id) !== undefined) changed.set(id, { hasArrived });
    }
    if (changed.size > maxInboxChanges) return undefined;
    pageToken = page.nextPageToken;
    if (pageToken === null) return { changed, historyId };
    if (seenTokens.has(pageToken)) throw invalidResponse();
    seenTokens.add(pageToken);
  }
  return undefined;
}
