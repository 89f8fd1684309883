/*
 * Lists messages as pages, either of one folder or of every folder in an account. Options are
 * checked first, then a client is borrowed for the work, the folder is opened, its rows are chosen
 * and fetched, and summaries with previews are made from them. The open folder is state of the
 * client (`client.mailbox`), so the steps for one folder must follow each other on the same
 * client. A next position consists of the lowest UID of the page and the folder's UIDVALIDITY, and
 * is null when nothing is left.
 */
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { standardName } from '../../../shared/mail/folder-roles.ts';
import type { ListPosition } from '../../../shared/mail/listing.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import { cleanString, fail, folderName } from '../../kit/input/mail-input.ts';
import type {
  AcrossFoldersOptions,
  FolderPage,
  FolderPages,
  ListingOptions,
  MailSearch,
  MessagePage,
} from '../access/mail-access.ts';
import { ALL_FOLDERS_LIST_TIMEOUT_MS, MAIL_LIST_TIMEOUT_MS } from '../access/mail-limits.ts';
import { findSpamFolder, resolveFolder } from '../change/mail-folder-roles.ts';
import type { FetchedMessage, ImapClient, ImapFolder, ImapSearch } from '../imap/imap-client.ts';
import { countInboxUnread, isSelectableFolder, mailboxEpoch } from '../imap/imap-values.ts';
import { readHeader, senderOf } from '../letter/letter-header.ts';
import type { DirectAccount } from '../service/direct-account.ts';
import { withListClient } from '../service/mail-connection.ts';
import type { MailServiceContext } from '../service/mail-service-context.ts';
import { pagesOfFolders } from './folder-pages.ts';
import type { ListedLetters } from './listed-letters.ts';
import { findMatchingPage, findPageUids } from './mail-list-search.ts';
import { newSnippetBudget, type SnippetBudget, withPreviews } from './mail-preview.ts';
import { hasAttachments, SUMMARY_ITEMS, serializeMessage } from './message-summary.ts';
import { observeRetainedMessages } from './retained-messages.ts';
import { searchMatcher } from './search-snippet.ts';

const DEFAULT_LIMIT = 60;
const LIMIT_PER_FOLDER = 20;
/** Listing folders takes a server almost no time, so anything above this is network latency. */
const SLOW_LINE_MS = 100;

/**
 * The options after checkedRequest: the limit is set and in range, and the query is cleaned.
 */
type Request = Omit<ListingOptions, 'limit' | 'search'> & {
  limit: number;
  search: MailSearch;
  listedLetters: ListedLetters;
  /** Set only in a list of all folders. */
  folderRole?: string;
  /**
   * One budget is shared by all folders of a list, so it isn't renewed for each folder.
   */
  snippetBudget?: SnippetBudget;
  emailId?: true;
};
type Rows = { rows: FetchedMessage[]; next: ListPosition | null };

export async function listMessages(
  context: MailServiceContext,
  account: MailAccount,
  options: ListingOptions,
  signal?: AbortSignal,
): Promise<MessagePage> {
  // Checked before a connection is requested, so wrong options fail without any contact with the
  // server.
  const request = checkedRequest(context, options);
  const list = (client: ImapClient, direct: DirectAccount) => listPage(client, direct, request);
  return withListClient(context, account, list, MAIL_LIST_TIMEOUT_MS, signal);
}

/** A short page of every folder. A failed folder doesn't affect the others. */
export async function listAcrossFolders(
  context: MailServiceContext,
  account: MailAccount,
  { positions, inboxStatus, ...options }: AcrossFoldersOptions,
  signal?: AbortSignal,
): Promise<FolderPages> {
  // 'INBOX' only satisfies the check of the options. pageOf replaces it with the path of each
  // folder.
  const ofEach = { ...options, folder: 'INBOX', exactFolder: true, limit: LIMIT_PER_FOLDER };
  const request: Request = {
    ...checkedRequest(context, ofEach),
    snippetBudget: newSnippetBudget(),
    emailId: true,
  };

  const list = async (client: ImapClient, direct: DirectAccount, signal: AbortSignal) => {
    const askedAt = performance.now();
    const folders = await client.listFolders({ counts: 'included' });
    // A slow line also requires that the query is printable ASCII or that the client can send
    // literals. For 'счёт' without literals the result is false, even if the folders took 150 ms.
    const isSlowLine =
      performance.now() - askedAt > SLOW_LINE_MS && (client.canSendLiterals || isPlain(request.search.query));
    const spam = findSpamFolder(folders);
    // Takes its own client, because a folder may be listed over another connection than the one
    // that fetched the folder list.
    async function pageOf(client: ImapClient, folder: ImapFolder): Promise<FolderPage> {
      const { path, specialUse } = folder;
      const position = positions.get(path);
      // Null means that the folder was already read to its end. A missing entry is undefined and
      // leads to the first page.
      if (position === null) return { path, position };
      const folderRole = folder === spam ? '\\Junk' : specialUse;
      const scope = { folder: path, ...(folderRole && { folderRole }), ...(position && { position }) };
      try {
        return { path, position, page: await listPage(client, direct, { ...request, ...scope }) };
      } catch (error) {
        // Returned and not thrown, since a rejection here would end the whole list.
        return { path, position, error };
      }
    }
    const selectable = folders.filter(isSelectableFolder);
    // Started before the pages and awaited after them, so the count doesn't hold them up.
    const inboxUnread = inboxStatus ? countInboxUnread(client) : null;
    const work = { context, account, client, folders: selectable, isSlowLine, pageOf, signal };
    const pages = await pagesOfFolders(work);
    return { pages, inboxUnread: await inboxUnread };
  };
  return withListClient(context, account, list, ALL_FOLDERS_LIST_TIMEOUT_MS, signal);
}

const isPlain = (query = '') => /^[\x20-\x7e]*$/.test(query);

/** Loads a page that starts below the last UID of the previous one, so that new mail doesn't shift it. */
async function listPage(client: ImapClient, account: DirectAccount, request: Request): Promise<MessagePage> {
  // Sent together with the command that opens the folder, so it takes no additional time.
  const inboxUnread = request.inboxStatus ? countInboxUnread(client) : null;
  // Must be finished before the UIDVALIDITY and the message count are read, as both describe the
  // open folder.
  const folder = await openFolder(client, request);
  const uidValidity = mailboxEpoch(client);
  const { position, verifyMessages } = request;
  // UIDs are valid only together with their UIDVALIDITY. If it has changed, the old boundary is
  // dropped and the list starts again at the newest message.
  const reset = position !== undefined && position.uidValidity !== uidValidity;
  const beforeUid = reset ? undefined : position?.beforeUid;
  const { rows, next } = await pageRows(client, account, request, beforeUid);
  const messages = await summaries(client, account, folder, rows, request);
  // Only a first page reports on messages listed before; later pages skip this work.
  const observed =
    !position && verifyMessages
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
  const { limit, search } = request;
  const total = client.mailbox?.exists ?? 0;
  // No UID is lower than 1, so a boundary of 1 leaves nothing to load.
  if (total === 0 || beforeUid === 1) return { rows: [], next: null };
  const uidValidity = mailboxEpoch(client);
  const after = (uid: number | undefined) => (uid === undefined ? null : { beforeUid: uid, uidValidity });
  const criteria = pageCriteria(search);

  // These two filters need the fetched structure or sender, so the server can't apply them fully
  // and the rows are checked here.
  if (search.attachmentsOnly || search.exactSender) {
    const matches = (row: FetchedMessage) => passesFilters(row, search);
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
    // Asks for one message more than the page holds. With 130 messages and a limit of 50 the range
    // is 80:130, which is 51 messages; with 30 messages it starts at 1.
    const first = Math.max(1, total - limit);
    const found = highestUidFirst(
      await request.listedLetters.fetchNewest(client, account, `${first}:${total}`),
    );
    // Some servers occasionally send the results after the end of the command, so an empty result isn't trusted.
    if (found.length === 0 && client.mailbox?.exists !== 0) {
      // The count is read again after the fetch: if the folder has been emptied meanwhile, an
      // empty page is correct.
      return fail('Не удалось получить список писем.', 'SEARCH_FAILED');
    }
    const rows = found.slice(0, limit);
    // Fewer rows than requested may come back, for example if a message was just deleted. A range
    // that starts above 1 still has older messages below it, so the list must go on.
    return { rows, next: found.length > limit || first > 1 ? after(rows.at(-1)?.uid) : null };
  }
  const uids = await findPageUids(client, criteria, limit, beforeUid);
  const wanted = uids.slice(0, limit);
  const rows = wanted.length > 0 ? await client.fetch(wanted, SUMMARY_ITEMS) : [];
  // The boundary comes from the UIDs found and not from the rows, so a message that vanishes
  // before the fetch doesn't cut the list short.
  return { rows, next: uids.length > limit ? after(wanted.at(-1)) : null };
}

async function summaries(
  client: ImapClient,
  account: DirectAccount,
  folder: string,
  rows: readonly FetchedMessage[],
  request: Request,
): Promise<MessageSummary[]> {
  const { headersOnly, emailId, snippetBudget, folderRole = requestedRole(request) } = request;
  const { query, exactSender } = request.search;
  // Passed on as a function, so that withPreviews decides when the summaries are built.
  const summarize = () =>
    highestUidFirst(rows).map((row): MessageSummary => {
      const summary = serializeMessage(account, folder, row, mailboxEpoch(client));
      return {
        ...summary,
        ...(emailId && row.emailId && { emailId: row.emailId }),
        ...(folderRole && { folderRole }),
      };
    });
  // A search by text loads previews even with `headersOnly`, since they show where it matched. A
  // list of one exact sender never has them.
  const hasPreviews = !exactSender && (query || !headersOnly);
  if (!hasPreviews) return summarize();
  return withPreviews(client, rows, summarize, searchMatcher(query), snippetBudget);
}

/**
 * Returns the path that was really opened, because the message ids are built from it.
 */
async function openFolder(client: ImapClient, { folder, exactFolder }: Request): Promise<string> {
  const path = exactFolder ? folderName(folder) : await resolveFolder(client, folder);
  await client.openMailbox(path);
  return path;
}

function requestedRole({ folder = '', exactFolder }: Request): string | undefined {
  return !exactFolder && standardName(folder) === 'Junk' ? '\\Junk' : undefined;
}

/**
 * An empty result means that no search is needed, and pageRows then reads the newest messages
 * directly. `exactSender` also serves as `from`, unless that is given, to narrow the search;
 * passesFilters does the exact comparison.
 */
function pageCriteria(search: MailSearch): ImapSearch {
  const { query, unreadOnly, starredOnly, exactSender, from = exactSender, since, before } = search;
  return {
    ...(query && { or: [{ subject: query }, { from: query }, { to: query }, { body: query }] }),
    ...(unreadOnly && { seen: false }),
    ...(starredOnly && { flagged: true }),
    ...(from && { from }),
    ...(since && { since }),
    ...(before && { before }),
  };
}

function passesFilters(row: FetchedMessage, { attachmentsOnly, exactSender }: MailSearch): boolean {
  // Only the address of the letter is put in lower case, so `exactSender` has to be in lower case
  // already.
  if (exactSender && senderOf(readHeader(row.headers)).address.toLowerCase() !== exactSender) return false;
  return !attachmentsOnly || hasAttachments(row.bodyStructure);
}

function checkedRequest({ listedLetters }: MailServiceContext, options: ListingOptions): Request {
  const { limit = DEFAULT_LIMIT, search = {} } = options;
  // Called only for its check. The path to open is worked out later by openFolder.
  folderName(options.folder);
  if (!Number.isInteger(limit) || limit < 1 || limit > 100) fail('Некорректный диапазон писем');
  // Normalizing turns a letter typed as two code points, such as 'и' with a combining breve, into
  // the single 'й'.
  const query = cleanString(search.query ?? '', 'query', 300, false).normalize();
  return { ...options, listedLetters, limit, search: { ...search, query } };
}

/**
 * Sorts a copy, so the caller's rows keep their order.
 */
function highestUidFirst(rows: readonly FetchedMessage[]): FetchedMessage[] {
  return rows.toSorted((a, b) => b.uid - a.uid);
}
