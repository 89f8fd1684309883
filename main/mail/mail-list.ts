import type { MailAccount } from '../../shared/accounts/account.ts';
import type { ListPosition } from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { cleanString, fail, folderName } from '../kit/mail-input.ts';
import { pagesOfFolders } from './folder-pages.ts';
import type { FetchedMessage, ImapClient, ImapFolder, SearchCriteria } from './imap/imap-client.ts';
import { countInboxUnread, isSelectableFolder, mailboxEpoch } from './imap/imap-values.ts';
import { readHeader, senderOf } from './letter/letter-header.ts';
import type { ListedLetters } from './listed-letters.ts';
import { type DirectAccount, withListClient } from './mail-connection.ts';
import { findSpamFolder, resolveFolder } from './mail-folder-roles.ts';
import { ALL_FOLDERS_LIST_TIMEOUT_MS, MAIL_LIST_TIMEOUT_MS } from './mail-limits.ts';
import { findMatchingPage, findPageUids, searchNewestFirst } from './mail-list-search.ts';
import { newSnippetBudget, withPreviews } from './mail-preview.ts';
import type {
  AcrossFoldersOptions,
  FolderPage,
  FolderPages,
  ListingOptions,
  MessagePage,
  OffsetMessagePage,
} from './mail-provider.ts';
import type { MailServiceContext } from './mail-service-context.ts';
import { hasAttachments, SUMMARY_ITEMS, serializeMessage } from './message-summary.ts';
import { observeRetainedMessages } from './retained-messages.ts';
import { searchMatcher } from './search-snippet.ts';

const DEFAULT_LIMIT = 60;
const LIMIT_PER_FOLDER = 20;
/** A list of folders costs a server nothing. What takes it longer is the line. */
const SLOW_LINE_MS = 100;

/** The options after they were checked. */
type Request = ListingOptions & {
  limit: number;
  offset: number;
  query: string;
  listedLetters: ListedLetters;
};
type Rows = { rows: FetchedMessage[]; next: ListPosition | null };

export async function listMessages(
  context: MailServiceContext,
  account: MailAccount,
  options: ListingOptions,
  signal?: AbortSignal,
): Promise<MessagePage | OffsetMessagePage> {
  const request = checkedRequest(context, options);
  const list = (client: ImapClient, direct: DirectAccount) =>
    request.stable ? listPage(client, direct, request) : listByOffset(client, direct, request);
  return withListClient<MessagePage | OffsetMessagePage>(
    context,
    account,
    list,
    MAIL_LIST_TIMEOUT_MS,
    signal,
  );
}

/** One short page of every folder. A folder that fails doesn't take the others with it. */
export async function listAcrossFolders(
  context: MailServiceContext,
  account: MailAccount,
  { positionFor, folderPositions, ...options }: AcrossFoldersOptions,
  signal?: AbortSignal,
): Promise<FolderPages> {
  const snippetBudget = newSnippetBudget();
  const shared = { ...options, stable: true, exactFolder: true, limit: LIMIT_PER_FOLDER, snippetBudget };
  const request = checkedRequest(context, { ...shared, inboxStatus: false });

  const list = async (client: ImapClient, direct: DirectAccount, signal: AbortSignal) => {
    const askedAt = performance.now();
    const folders = await client.listFolders({ counts: 'told' });
    const isFar = performance.now() - askedAt > SLOW_LINE_MS && (client.takesWords || isPlain(request.query));
    const spam = findSpamFolder(folders);
    async function pageOf(client: ImapClient, folder: ImapFolder): Promise<FolderPage> {
      const { path, specialUse } = folder;
      const position = positionFor(path);
      if (position === null) return { path, position };
      const folderRole = folder === spam ? '\\Junk' : specialUse;
      const scope = { folder: path, ...(folderRole && { folderRole }), ...(position && { position }) };
      try {
        return { path, position, page: await listPage(client, direct, { ...request, ...scope }) };
      } catch (error) {
        return { path, position, error };
      }
    }
    const selectable = folders.filter(isSelectableFolder);
    const inboxUnread = options.inboxStatus ? countInboxUnread(client) : null;
    const work = { context, account, client, folders: selectable, isFar, pageOf, signal };
    const pages = await pagesOfFolders(work);
    return { pages, inboxUnread: await inboxUnread };
  };
  return withListClient(context, account, list, ALL_FOLDERS_LIST_TIMEOUT_MS, signal);
}

const isPlain = (query: string) => /^[\x20-\x7e]*$/.test(query);

/** A page that starts below the last UID of the page before it, so that new mail shifts nothing. */
async function listPage(client: ImapClient, account: DirectAccount, request: Request): Promise<MessagePage> {
  // Asked along with the folder, it takes no time of its own.
  const inboxUnread = request.inboxStatus ? countInboxUnread(client) : null;
  const folder = await openFolder(client, request);
  const uidValidity = mailboxEpoch(client);
  const { position, offset, verifyMessages } = request;
  const reset = position !== undefined && position.uidValidity !== uidValidity;
  const beforeUid = reset ? undefined : position?.beforeUid;
  const { rows, next } = await pageRows(client, account, request, beforeUid);
  const messages = await summaries(client, account, folder, rows, request);
  const isFirst = position === undefined && offset === 0;
  const observed =
    isFirst && verifyMessages
      ? await observeRetainedMessages(
          client,
          account,
          uidValidity,
          messages,
          verifyMessages,
          request.listedLetters,
        )
      : undefined;
  return { messages, next, reset, inboxUnread: await inboxUnread, ...(observed && { observed }) };
}

async function pageRows(
  client: ImapClient,
  account: DirectAccount,
  request: Request,
  beforeUid: number | undefined,
): Promise<Rows> {
  const { limit, filters, exactSender } = request;
  const total = client.mailbox?.exists ?? 0;
  if (total === 0 || beforeUid === 1) return { rows: [], next: null };
  const uidValidity = mailboxEpoch(client);
  const after = (uid: number | undefined) => (uid === undefined ? null : { beforeUid: uid, uidValidity });
  const criteria = pageCriteria(request);

  if (filters?.attachmentsOnly || exactSender) {
    const matches = (row: FetchedMessage) => passesFilters(row, request);
    const { rows, boundary } = await findMatchingPage(
      client,
      criteria,
      limit,
      beforeUid,
      SUMMARY_ITEMS,
      matches,
    );
    return { rows, next: after(boundary) };
  }
  if (beforeUid === undefined && Object.keys(criteria).length === 0) {
    const first = Math.max(1, total - limit);
    const found = newestFirst(await request.listedLetters.fetchNewest(client, account, `${first}:${total}`));
    // Some servers now and then answer only after they have said that they are done.
    if (found.length === 0 && client.mailbox?.exists !== 0) {
      return fail('Не удалось получить список писем.', 'SEARCH_FAILED');
    }
    const rows = found.slice(0, limit);
    return { rows, next: found.length > limit || first > 1 ? after(rows.at(-1)?.uid) : null };
  }
  const uids = await findPageUids(client, criteria, limit, beforeUid);
  const wanted = uids.slice(0, limit);
  const rows = wanted.length > 0 ? await client.fetch(wanted, SUMMARY_ITEMS) : [];
  return { rows, next: uids.length > limit ? after(wanted.at(-1)) : null };
}

/** A page counted from the newest message. */
async function listByOffset(
  client: ImapClient,
  account: DirectAccount,
  request: Request,
): Promise<OffsetMessagePage> {
  const { limit, offset, query } = request;
  const folder = await openFolder(client, request);
  let total = client.mailbox?.exists ?? 0;
  let rows: FetchedMessage[] = [];
  if (query) {
    const uids = total > 0 ? await searchNewestFirst(client, queryCriteria(query)) : [];
    const wanted = uids.slice(offset, offset + limit);
    total = uids.length;
    if (wanted.length > 0) rows = await client.fetch(wanted, SUMMARY_ITEMS);
  } else if (total > offset) {
    const last = total - offset;
    rows = await client.fetchBySequence(`${Math.max(1, last - limit + 1)}:${last}`, SUMMARY_ITEMS);
  }
  const messages = await summaries(client, account, folder, rows, request);
  return { messages, total, hasMore: offset + limit < total };
}

async function summaries(
  client: ImapClient,
  account: DirectAccount,
  folder: string,
  rows: readonly FetchedMessage[],
  request: Request,
): Promise<MessageSummary[]> {
  const { query, exactSender, headersOnly, emailId, snippetBudget } = request;
  const role = request.folderRole ?? requestedRole(request);
  const summarize = () =>
    newestFirst(rows).map((row): MessageSummary => {
      const summary = serializeMessage(account, folder, row, mailboxEpoch(client));
      return {
        ...summary,
        ...(emailId && row.emailId && { emailId: row.emailId }),
        ...(role && { folderRole: role }),
      };
    });
  const hasPreviews = !exactSender && (query || !headersOnly);
  if (!hasPreviews) return summarize();
  return withPreviews(client, rows, summarize, searchMatcher(query), snippetBudget);
}

async function openFolder(client: ImapClient, { folder, exactFolder }: Request): Promise<string> {
  const path = exactFolder ? folderName(folder) : await resolveFolder(client, folder);
  await client.openMailbox(path);
  return path;
}

function requestedRole({ folder = '', exactFolder }: Request): string | undefined {
  return !exactFolder && /^(junk|spam)$/i.test(folder) ? '\\Junk' : undefined;
}

function pageCriteria({ query, unreadOnly, starredOnly, filters, exactSender }: Request): SearchCriteria {
  const from = filters?.from || exactSender;
  return {
    ...(query && queryCriteria(query)),
    ...(unreadOnly && { seen: false }),
    ...(starredOnly && { flagged: true }),
    ...(from && { from }),
    ...(filters?.since && { since: filters.since }),
    ...(filters?.before && { before: filters.before }),
  };
}

function queryCriteria(query: string): SearchCriteria {
  return { or: [{ subject: query }, { from: query }, { to: query }, { body: query }] };
}

function passesFilters(row: FetchedMessage, { filters, exactSender }: Request): boolean {
  if (exactSender && senderOf(readHeader(row.headers)).address.toLowerCase() !== exactSender) return false;
  return !filters?.attachmentsOnly || hasAttachments(row.bodyStructure);
}

function checkedRequest({ listedLetters }: MailServiceContext, options: ListingOptions): Request {
  const { limit = DEFAULT_LIMIT, offset = 0, query = '' } = options;
  folderName(options.folder);
  return {
    ...options,
    listedLetters,
    limit: wholeNumber(limit, 1, 100),
    offset: wholeNumber(offset, 0, 1_000_000),
    query: cleanString(query, 'query', 300, false),
  };
}

function wholeNumber(value: unknown, min: number, max: number): number {
  const number = Number(value);
  const fits = Number.isInteger(number) && number >= min && number <= max;
  return fits ? number : fail('Некорректный диапазон писем');
}

function newestFirst(rows: readonly FetchedMessage[]): FetchedMessage[] {
  return rows.toSorted((a, b) => b.uid - a.uid);
}
