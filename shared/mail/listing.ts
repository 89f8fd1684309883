import type { MessageRef, MessageSummary, MutationSummary, ObservedMessage } from './message.ts';

/** Where one listed scope continues. Made by the providers, sent back by the page unchanged. */
export type ListPosition = {
  beforeUid: number;
  uidValidity: string;
  beforeDate?: string;
  pageToken?: string;
};

/** Scope to position; null marks a finished scope. A scope is an account id, or in a listing of all folders a folder. */
export type ListCursor = Record<string, ListPosition | null>;

export function folderScope(accountId: string, path: string): string {
  return JSON.stringify([accountId, path]);
}

export type SearchFilters = { from?: string; since?: string; until?: string; attachmentsOnly?: boolean };

export type MailListQuery = {
  accountId?: string;
  groupId?: string;
  folder?: string;
  /** Without it, and without `cacheOnly` and `preferLive`, pages are counted by `offset`. */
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
  /** The sign-in method epochs the page knows, by account. The main process decides by its own records. */
  methodEpochs?: Record<string, number>;
};

export type ListingError = { accountId: string; message: string };

/** One merged page over every selected account, newest first. */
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

/** Messages of the same moment keep the order of their accounts. */
export function newestFirst(messages: MessageSummary[]): MessageSummary[] {
  return messages
    .map((message) => ({ message, instant: Date.parse(message.date) || 0 }))
    .sort((one, other) => other.instant - one.instant)
    .map(({ message }) => message);
}
