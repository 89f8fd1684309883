/*
 * Merges one page from each mail account into a single listing and works out the cursor for the
 * next page. The query is validated first and turned into a request; then either the folders of
 * all accounts or one folder per account are asked, in the latter case in parallel. The answers
 * are folded into one shared listing, which is sorted at the end. In a cursor, a missing entry
 * means that the account starts at its newest message, and null means that it has nothing older.
 */
import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { type CursorListing, type MailListQuery, newestFirst } from '../../shared/mail/listing.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import type { MessagePage } from '../mail/access/mail-access.ts';
import { listAllFolderPages } from './all-folders-listing.ts';
import {
  accountPosition,
  normalizeSearch,
  validateGmailHistory,
  verificationMessages,
} from './listing-query.ts';
import {
  addFailure,
  addInboxUnread,
  addPage,
  emptyListing,
  type ListingMail,
  type ListingRequest,
} from './merged-listing.ts';

/**
 * Returns one page for all `accounts`, newest first. The cursor holds the position of every account or folder, so
 * nothing is stored between pages. If an account fails, it keeps its position and the others are still listed.
 */
export async function listCursorPage(
  mail: ListingMail,
  accounts: readonly MailAccount[],
  query: MailListQuery,
  canVerify: (ref: MessageRef) => boolean = () => true,
  signal?: AbortSignal,
): Promise<CursorListing> {
  if (!isRecord(query.cursor)) throw new UserError('Некорректная позиция в списке.');
  const search = normalizeSearch(query);
  // cacheOnly wins if both flags are set. Checks of known messages and headersOnly apply to live
  // listings only.
  const isLive = query.preferLive === true && query.cacheOnly !== true;
  // Validated even if no account will be asked, because an invalid reference is the caller's error in any case.
  const verify = verificationMessages(query.verifyMessages, canVerify);
  const request: ListingRequest = {
    options: {
      source: isLive ? 'server' : query.cacheOnly === true ? 'stored' : 'any',
      ...(search && { search }),
      inboxStatus: query.inboxStatus === true,
      headersOnly: isLive && query.headersOnly === true,
    },
    cursor: query.cursor,
    verify: isLive ? verify : new Map(),
    signal,
  };
  const listing =
    query.allFolders === true
      ? await listAllFolderPages(mail, accounts, request, query.groupByFolder === true)
      : await listOneFolder(mail, accounts, request, query);
  listing.messages = newestFirst(listing.messages);
  // A failure counts as more to come even if all known positions are null; otherwise the failed
  // account would not be asked again.
  listing.hasMore =
    listing.errors.length > 0 || Object.values(listing.nextCursor).some((position) => position !== null);
  return listing;
}

async function listOneFolder(
  mail: ListingMail,
  accounts: readonly MailAccount[],
  { options, cursor, verify, signal }: ListingRequest,
  query: MailListQuery,
): Promise<CursorListing> {
  const folder = query.folder || 'INBOX';
  const exactFolder = query.exactFolder === true;
  // Gmail's history is used only here: a search, another folder or a stored page could not be
  // continued from a point in the inbox's history.
  const isPlainInbox = options.source === 'server' && folder === 'INBOX' && !options.search;
  /** The point in Gmail's history up to which the page knows each connected Gmail inbox. */
  const history = isPlainInbox ? validateGmailHistory(query.gmailHistory) : undefined;
  // Read before the requests start and outside allSettled, so an invalid position rejects the
  // whole call instead of becoming the failure of one account.
  const positions = accounts.map((account) => accountPosition(cursor, account.id));
  const answers = await Promise.allSettled(
    accounts.map(async (account, index) => {
      const position = positions[index];
      if (position === null) return undefined;
      const verifyMessages = verify.get(account.id);
      // Known messages and Gmail's history are sent only with an account's first page. A null
      // gmailHistoryId says that no point is known yet, while for other accounts the field is left
      // out.
      const start = position
        ? { position }
        : {
            ...(verifyMessages && { verifyMessages }),
            ...(history && isManagedGmail(account) && { gmailHistoryId: history.get(account.id) ?? null }),
          };
      return mail.listMessages(account, { ...options, folder, exactFolder, ...start }, signal);
    }),
  );

  const listing = emptyListing();
  for (const [index, answer] of answers.entries()) {
    const account = accounts[index];
    const position = positions[index];
    if (!account) continue;
    if (answer.status === 'rejected') {
      addFailure(listing, account.id, answer.reason);
      // An account that fails on its first page has no position to keep. It stays out of the
      // cursor, so the next call asks for its first page again.
      if (position) listing.nextCursor[account.id] = position;
    } else if (answer.value) {
      addAccountPage(listing, account.id, answer.value);
      if (options.inboxStatus) addInboxUnread(listing, account.id, answer.value.inboxUnread);
    } else if (position === null) {
      // A finished account wasn't asked, but its null must be repeated. Without it, the next page
      // would start again at the account's newest message.
      listing.nextCursor[account.id] = null;
    }
  }
  return listing;
}

function addAccountPage(listing: CursorListing, accountId: string, page: MessagePage): void {
  const live = !page.cached && !page.offline;
  // A history point from a cached, offline or failed page is not passed on, as it would mark
  // changes as known that this page may not show.
  if (live && !page.error && page.gmailHistoryId) {
    listing.gmailHistory = { ...listing.gmailHistory, [accountId]: page.gmailHistoryId };
    if (page.gmailHistoryDelta) listing.deltaScopes = [...(listing.deltaScopes ?? []), accountId];
  }
  if (page.offline) listing.offlineAccounts.push(accountId);
  // A page can carry an error and messages together. Both are added, and the error keeps hasMore
  // true.
  if (page.error) addFailure(listing, accountId, page.error);
  // Recent changes don't affect the position among older messages, so the page keeps its own.
  if (!page.gmailHistoryDelta) listing.nextCursor[accountId] = page.next ?? null;
  addPage(listing, accountId, page);
}
