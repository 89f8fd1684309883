import type { MessageRef, MessageSummary, MutationSummary, ObservedMessage } from './message.ts';

/** The position at which the list of one scope continues. Providers create it, and the page sends it back unchanged. */
export type ListPosition = {
  beforeUid: number;
  uidValidity: string;
  beforeDate?: string;
  pageToken?: string;
};

/** Maps scopes to positions; null marks a finished one. A scope is an account id, or a folder in `allFolders`. */
export type ListCursor = Record<string, ListPosition | null>;

export function folderScope(accountId: string, path: string): string {
  return JSON.stringify([accountId, path]);
}

export type SearchFilters = { from?: string; since?: string; until?: string; attachmentsOnly?: boolean };

export type MailListQuery = {
  accountId?: string;
  groupId?: string;
  folder?: string;
  /** The position of the next page. Without it, and without `cacheOnly` and `preferLive`, `offset` selects the page. */
  cursor?: ListCursor;
  offset?: number;
  query?: string;
  allFolders?: boolean;
  groupByFolder?: boolean;
  exactFolder?: boolean;
  starredOnly?: boolean;
  unreadOnly?: boolean;
  cacheOnly?: boolean;
  preferLive?: boolean;
  headersOnly?: boolean;
  inboxStatus?: boolean;
  filters?: SearchFilters;
  exactSender?: string;
  verifyMessages?: MessageRef[];
  gmailHistory?: Record<string, string>;
  /** The sign-in method epochs known to the page, by account. The main process relies on its own records. */
  methodEpochs?: Record<string, number>;
};

export type ListingError = { accountId: string; message: string };

/** One page with the merged mail of all selected accounts, newest first. */
export type CursorListing = {
  messages: MessageSummary[];
  errors: ListingError[];
  hasMore: boolean;
  nextCursor: ListCursor;
  inboxUnread: Record<string, number | null>;
  restartedScopes: string[];
  checkedScopes: string[];
  cachedScopes: string[];
  offlineAccounts: string[];
  availableScopes?: string[];
  checkedAccounts?: string[];
  gmailHistory?: Record<string, string>;
  deltaScopes?: string[];
  observed?: ObservedMessage[];
};

export type MailActionKind = 'read' | 'unread' | 'star' | 'unstar' | 'archive' | 'trash' | 'spam' | 'move';
/** One entry of a bulk request. */
export type MailAction = MessageRef & {
  action: MailActionKind;
  destination?: string;
  summary?: MutationSummary;
};
export type MailActionResult =
  | { moved: boolean; undo?: MailAction; error?: undefined; missing?: undefined }
  | { error: string; missing?: true; moved?: undefined; undo?: undefined };

/** Sorts by date. Messages of the same moment keep the order of their accounts. */
export function newestFirst(messages: MessageSummary[]): MessageSummary[] {
  return messages
    .map((message) => ({ message, instant: Date.parse(message.date) || 0 }))
    .sort((one, other) => other.instant - one.instant)
    .map(({ message }) => message);
}
