/*
 * Builds one listing out of the answers of several accounts. A caller starts with the empty
 * listing and hands it to the helpers together with a page, an unread count or an error. The
 * helpers change that same object in place and return nothing, and none of them sets `hasMore` or
 * `nextCursor`.
 */
import type { CursorListing, ListingError } from '../../shared/mail/listing.ts';
import type { MessageRef, ObservedMessage } from '../../shared/mail/message.ts';
import type { JsonRecord } from '../../shared/records.ts';
import type { ListSource } from '../archive/view/archive-listing.ts';
import type { MailArchiveView } from '../archive/view/mail-archive-view.ts';
import { mailError } from '../kit/mail-error.ts';
import type { ListedMessages, MessagePage } from '../mail/access/mail-access.ts';

export type ListingMail = Pick<MailArchiveView, 'listMessages' | 'listAcrossFolders'>;

/** One request to all accounts: `options` apply to each, the other members differ by account. */
export type ListingRequest = {
  options: ListedMessages & ListSource;
  cursor: JsonRecord;
  verify: Map<string, MessageRef[]>;
  signal?: AbortSignal | undefined;
};

/** Adds the contents of a page to the listing, but not its position in the cursor. */
export function addPage(listing: CursorListing, scope: string, page: MessagePage): void {
  (page.cached ? listing.cachedScopes : listing.checkedScopes).push(scope);
  for (const message of page.messages) listing.messages.push(message);
  // `reset` and `observed` count only for a page that isn't cached, so a cached one can't restart
  // its scope.
  if (page.cached) return;
  if (page.reset) listing.restartedScopes.push(scope);
  if (page.observed?.length) addObserved(listing, page.observed);
}

function addObserved(listing: CursorListing, observed: ObservedMessage[]): void {
  // The empty listing has no `observed` member, so it appears with the first observed message.
  listing.observed ??= [];
  for (const message of observed) listing.observed.push(message);
}

export function addInboxUnread(
  listing: CursorListing,
  accountId: string,
  unread: number | null | undefined,
): void {
  // `null` is stored as a value of its own, while `undefined` leaves the account without an entry.
  if (unread !== undefined) listing.inboxUnread[accountId] = unread;
}

export function addFailure(listing: { errors: ListingError[] }, accountId: string, error: unknown): void {
  listing.errors.push({ accountId, message: mailError(error) });
}

export function emptyListing(): CursorListing {
  return {
    messages: [],
    errors: [],
    hasMore: false,
    nextCursor: {},
    inboxUnread: {},
    restartedScopes: [],
    checkedScopes: [],
    cachedScopes: [],
    offlineAccounts: [],
  };
}
