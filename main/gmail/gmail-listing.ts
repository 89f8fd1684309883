/*
 * Builds one page of message summaries for a Gmail folder. A list request gives the ids and the
 * next page token, then a request per id gives labels and headers, and messages that no longer fit
 * the folder or search are dropped. The rest must get their numbers before the summaries are
 * built, because `messageSummary` throws without one. The returned position ties the page token to
 * the numbering epoch, so a position from another epoch starts the list from the top.
 */
import type { ListPosition } from '../../shared/mail/listing.ts';
import type { MessageRef, MessageSummary } from '../../shared/mail/message.ts';
import { errorCode } from '../../shared/user-error.ts';
import { parallelMap } from '../kit/waiting/parallel-map.ts';
import { isPassingTrouble } from '../kit/waiting/repeated-reads.ts';
import type { ListedMessages, MailSearch, MessagePage } from '../mail/access/mail-access.ts';
import type { FolderList } from './folder-list.ts';
import { invalidResponse } from './gmail-errors.ts';
import { allMail, folderQuery, type GmailFolder, inArchiveFolder, messageFolder } from './gmail-folders.ts';
import { type GmailMessage, getMetadata, METADATA_AT_ONCE, messageSummary } from './gmail-message.ts';
import type { GmailOperation } from './gmail-operation.ts';
import { isPageToken } from './gmail-values.ts';
import { observe } from './observe-messages.ts';

const PAGE_SIZE = 60;
const MAX_PAGE_SIZE = 100;
/** A page may lack one message or a tenth of them. With more missing it would be misleading, so it fails. */
const mayLeaveOut = (count: number, all: number) => count < all && count <= Math.max(1, all * 0.1);

type Dependencies = { folders: Pick<FolderList, 'read' | 'find'> };

type PageRequest = ListedMessages & {
  groupByFolder?: boolean;
  verifyMessages?: MessageRef[] | undefined;
  position?: ListPosition | undefined;
  limit?: number | undefined;
  atOnce?: number;
  /**
   * Called for each failed message that the page tolerates. It may already have run when a later
   * failure makes the whole page fail.
   */
  onLeftOut?: () => void;
};

/** One page of a folder. The position contains Gmail's page token. */
export async function listPage(
  { folders }: Dependencies,
  operation: GmailOperation,
  folder: GmailFolder,
  options: PageRequest,
): Promise<MessagePage> {
  const { search = {}, verifyMessages = [], position, atOnce = METADATA_AT_ONCE } = options;
  const { starredOnly, unreadOnly, exactSender } = search;
  const { ask, numbers } = operation;
  const { ids, nextPageToken, reset } = await listIds(operation, folder, options);

  let missing = 0;
  const listed = await parallelMap(ids, atOnce, (id) =>
    getMetadata(ask, id).catch((error: unknown) => {
      // The parallel requests share this count, so each failure is judged by the number so far.
      // With 60 ids, six passing failures are tolerated and the seventh throws; with a single id,
      // the first one throws. A message that Gmail no longer has arrives as null without an error
      // and isn't counted.
      missing += 1;
      if (!isPassingTrouble(error) || !mayLeaveOut(missing, ids.length)) throw error;
      options.onLeftOut?.();
      return null;
    }),
  );
  // A message may have been moved or deleted since the list was read.
  const kept = listed.filter(
    (message): message is GmailMessage =>
      message !== null &&
      inArchiveFolder(message.labelIds, folder) &&
      (!starredOnly || message.labelIds.includes('STARRED')) &&
      (!unreadOnly || message.labelIds.includes('UNREAD')),
  );
  // Gmail lists the newest first, and newer messages get higher numbers.
  const uids = numbers.assign(kept.map(({ id }) => id).reverse());
  const grouped = options.groupByFolder && folder === allMail ? await folders.read(operation) : undefined;
  const messages = kept
    .flatMap((message) =>
      shownFolders(message, folder, grouped).map((shown) =>
        withFolderName(messageSummary(operation, shown, message, uids.get(message.id)), shown),
      ),
    )
    .filter(({ from }) => !exactSender || from.address.toLowerCase() === exactSender.toLowerCase());

  // A token equal to the one just used would bring the same page again without end, so it ends the
  // list. After a reset the page was requested without a token, so the comparison doesn't apply.
  const isNew = isPageToken(nextPageToken) && (reset || nextPageToken !== position?.pageToken);
  // Filtering can leave a page empty while Gmail still has more. The list then goes on by its
  // token, with 1 as `beforeUid`.
  const next: ListPosition | null = isNew
    ? { beforeUid: messages.at(-1)?.uid ?? 1, uidValidity: numbers.epoch, pageToken: nextPageToken }
    : null;
  return {
    messages,
    next,
    reset,
    observed: await observe({ folders }, operation, { refs: verifyMessages, folder, grouped }),
    inboxUnread: options.inboxStatus ? await inboxUnreadCount(operation) : null,
  };
}

export async function inboxUnreadCount({ ask }: Pick<GmailOperation, 'ask'>): Promise<number> {
  const { messagesUnread } = await ask('/labels/INBOX', { query: { fields: 'messagesUnread' } });
  // The count must arrive as a number: a string such as "5" is refused too, not converted.
  if (!Number.isSafeInteger(messagesUnread) || Number(messagesUnread) < 0) throw invalidResponse();
  return Number(messagesUnread);
}

/** The message ids for this page. If Gmail no longer knows the position, the list starts again from the top. */
async function listIds({ ask, numbers }: GmailOperation, folder: GmailFolder, request: PageRequest) {
  const { position, limit = PAGE_SIZE, search = {} } = request;
  const { starredOnly, unreadOnly } = search;
  // A limit of 0 asks for one message and a limit of 500 for 100. `listedIds` gets the same number
  // and refuses a longer reply.
  const maxResults = Math.min(MAX_PAGE_SIZE, Math.max(1, limit));
  const { labelIds, q, includeSpamTrash } = folderQuery(folder);
  const query = {
    maxResults,
    labelIds: [...labelIds, ...(starredOnly ? ['STARRED'] : []), ...(unreadOnly ? ['UNREAD'] : [])],
    q: searchText(q, search),
    includeSpamTrash,
    fields: 'messages(id),nextPageToken',
  };
  // Without a position nothing is lost, so a first page doesn't report a reset.
  const isLost = position && (position.uidValidity !== numbers.epoch || !isPageToken(position.pageToken));
  let reset = Boolean(isLost);
  const pageToken = reset ? undefined : position?.pageToken;
  // Only a request with a page token is repeated, and only once, since without a token the refusal
  // must have another cause. `reset` may change here, so it is read after the reply has arrived.
  const reply = await ask('/messages', { query: { ...query, pageToken } }).catch((error) => {
    if (!pageToken || errorCode(error) !== 'GMAIL_API_INVALID') throw error;
    reset = true;
    return ask('/messages', { query });
  });
  return { ids: listedIds(reply.messages, maxResults), nextPageToken: reply.nextPageToken, reset };
}

/** The ids in a list reply. Gmail leaves out an empty list. */
export function listedIds(messages: unknown, maxResults: number): unknown[] {
  if (messages === undefined) return [];
  if (!Array.isArray(messages) || messages.length > maxResults) throw invalidResponse();
  // An entry without an id becomes undefined, which `getMetadata` refuses as an invalid response.
  return messages.map((message) => message?.id);
}

function searchText(folderTerms: string, search: MailSearch): string {
  const { query = '', exactSender, from, since, before, attachmentsOnly } = search;
  // Quotes, backslashes and line breaks would break out of the quoted term, so `a"b@x` becomes
  // `from:"ab@x"`. `exactSender` wins over `from`, and `listPage` compares it again with the whole
  // address.
  const sender = (exactSender || from || '').replace(/["\\\r\n]/g, '').trim();
  const seconds = (date: Date) => Math.floor(date.getTime() / 1000);
  return [
    query.trim().slice(0, 2_000),
    folderTerms,
    sender && `from:"${sender}"`,
    since && `after:${seconds(since)}`,
    before && `before:${seconds(before)}`,
    attachmentsOnly && 'has:attachment',
  ]
    .filter(Boolean)
    .join(' ');
}

/** When grouped by folder, a message is also shown under each of the user's labels. */
function shownFolders(
  { labelIds }: GmailMessage,
  listed: GmailFolder,
  grouped: readonly GmailFolder[] = [],
): GmailFolder[] {
  // Labels without a named folder in `grouped` give an empty list, which `flatMap` drops. A
  // message in the inbox with one such user label can thus yield two summaries, both with the same
  // uid.
  const own = labelIds.flatMap(
    (id) => grouped.find(({ name, label }) => name !== undefined && label === id) ?? [],
  );
  return [messageFolder(labelIds, listed), ...own.filter((folder) => inArchiveFolder(labelIds, folder))];
}

/** The path of some folders contains only the label id, so their name is added. */
function withFolderName(summary: MessageSummary, { path, name }: GmailFolder): MessageSummary {
  return name === undefined || name === path ? summary : { ...summary, folderName: name };
}
