import type { ListCursor, ListingError } from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';

export const FEED_PAGE_SIZE = 60;

export type MailFeed = {
  messages: MessageSummary[];
  /** The start of the next page, per scope. */
  cursor: ListCursor;
  hasMore: boolean;
  inboxUnread: Record<string, number>;
  /** An error of the whole listing has no account. */
  errors: (Omit<ListingError, 'accountId'> & { accountId?: string })[];
  /** Accounts whose server could not be reached, so their stored letters are shown. */
  offlineAccounts: string[];
  /** Set when the user asked for new mail and a server didn't answer, so that the window says it shows stored letters. */
  tellsCopies: boolean;
  /** For `isRemoved`: the messages that no longer exist. */
  removedKeys: ReadonlySet<string>;
  /** The letters that the user has opened or marked here. They stay in a list of unread ones until the user leaves it. */
  kept: ReadonlySet<string>;
  /**
   * A queued move shows its message at a provisional place. Once the real place is known, this map leads from the
   * provisional key to the new row.
   */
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
  kept: new Set(),
  replaced: new Map(),
  loading: false,
  refreshing: false,
  loadingMore: false,
};
