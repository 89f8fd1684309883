import type { ListCursor, ListingError } from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';

export const FEED_PAGE_SIZE = 60;

/** What the message list shows of one listing. */
export type MailFeed = {
  messages: MessageSummary[];
  /** Where the next page begins, per scope. */
  cursor: ListCursor;
  hasMore: boolean;
  inboxUnread: Record<string, number>;
  /** An error of the whole listing names no account. */
  errors: (Omit<ListingError, 'accountId'> & { accountId?: string })[];
  /** Accounts shown from their local copy because their server could not be reached. */
  offlineAccounts: string[];
  /** The user has asked for new mail, and these copies are all there is. */
  tellsCopies: boolean;
  /** Keys of messages that are known to have disappeared. */
  removedKeys: ReadonlySet<string>;
  /** A queued move shows its message at a provisional place. Once the server tells the real one, this map leads
   * from the provisional key to the message's new row. */
  replaced: ReadonlyMap<string, MessageSummary>;
  loading: boolean;
  refreshing: boolean;
  loadingMore: boolean;
};

export const EMPTY_FEED: MailFeed = {
  messages: [],
  cursor: {},
  hasMore: false,
  inboxUnread: {},
  errors: [],
  offlineAccounts: [],
  tellsCopies: false,
  removedKeys: new Set(),
  replaced: new Map(),
  loading: false,
  refreshing: false,
  loadingMore: false,
};
