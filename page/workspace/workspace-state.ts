import type { ReminderNotice } from '../../shared/bridge/desktop-bridge.ts';
import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';
import type { FormattedMessage } from '../../shared/mail/document.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MailAction } from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import type { ContextMenuAnchor } from '../kit/context-menu.tsx';
import type { AutoAdvance, RetainedMessages } from '../messages/reading-sequence.ts';
import type { ReadingWalk } from '../messages/reading-walk.ts';
import { type LocalAppearance, loadAppearance } from '../model/appearance.ts';
import { EMPTY_FEED, type MailFeed } from '../model/feed-state.ts';
import type { GroupingMode } from '../model/grouping.ts';
import type { HeldRows } from '../model/held-rows.ts';
import type { SearchOptions } from '../model/search-criteria.ts';
import type { MessageSelection } from '../model/selection.ts';
import type { OpenDialog } from './dialog-requests.ts';

/** What the mail view is restricted to; neither means all accounts. */
export type MailScope = { accountId?: string; groupId?: string };

export type ListSearch = { query: string; options: SearchOptions; unreadOnly: boolean };
type GlobalSearch = ListSearch & { savedId?: string };

/** The message in the reader: what the list knows of it at first, then all of it. */
export type OpenMessage = MessageSummary & Partial<FormattedMessage>;

export type FolderList = { accountId: string; folders: MailFolder[]; error?: string };
type UndoRecord = { text: string; actions: MailAction[] };

export type WorkspaceState = {
  starting: boolean;
  /** Why the profile could not be opened so far. */
  startFailure: { text: string; retry: () => void } | undefined;
  snapshot: StateSnapshot;
  /** All this is the demo's: accounts and letters are made up, and nothing can be sent or set. */
  demo: boolean;
  /** The demo is shown in place of this. */
  demoOpen: boolean;

  scope: MailScope;
  /** A standard folder's id, or with `exactFolder` a path of the selected account. */
  folder: string;
  exactFolder: boolean;
  folderList: FolderList | undefined;
  inboxUnread: Record<string, number>;
  feed: MailFeed;
  heldRows: HeldRows | undefined;
  listMode: GroupingMode;
  expandedGroups: ReadonlySet<string>;
  selection: MessageSelection | undefined;
  rowMenu: (ContextMenuAnchor & { view: string; key: string }) | undefined;

  openMessage: OpenMessage | undefined;
  /** "summary": reading failed, so only what the list knew is there. */
  reading: 'loading' | 'complete' | 'summary';
  /** Rises with every opening and closing; an answer to an earlier opening is dropped. */
  openRevision: number;
  imageOverride: { key: string; enabled: boolean } | undefined;
  retained: RetainedMessages | undefined;
  autoAdvance: AutoAdvance | undefined;
  readingWalk: ReadingWalk | undefined;

  /** The search of an account or folder view, set by opening a saved search into it. */
  localSearch: ListSearch;
  activeSearchId: string | undefined;
  globalSearch: GlobalSearch | undefined;
  /** The query that the list answers; typing is ahead of it. */
  committedQuery: string;
  /** "save", or the id of the search being removed. */
  savedSearchWork: string | undefined;

  dialogs: readonly OpenDialog[];
  /** On a narrow window the folders lie over the list while this is set. */
  foldersPaneOpen: boolean;
  /** A bulk action or an undo runs. */
  busy: boolean;
  undo: UndoRecord | undefined;
  toast: string;
  errorText: string;
  /** The mailboxes whose new way the user has read of. */
  knownReroutings: readonly string[];
  connectivityProblem: 'network' | 'server' | undefined;
  dropTarget: string | undefined;
  calendarImportBusy: boolean;
  /** A clicked reminder notice that waits until it can be opened. */
  pendingReminder: ReminderNotice | undefined;

  appearance: LocalAppearance;
  systemDark: boolean;
  /** Raising it makes the list and the folder list load again. */
  reload: number;
  folderReload: number;
};

export const EMPTY_SEARCH: ListSearch = { query: '', options: {}, unreadOnly: false };

export const initialStateSnapshot: StateSnapshot = {
  accounts: [],
  drafts: [],
  sync: { email: '', connected: false },
  version: '1.4.2',
  mailMutations: { pending: 0, failed: 0 },
  mailConnections: { providers: [] },
  mailboxAppearance: {},
  senderDisplayNames: {},
  offlineReading: false,
  scheduledMail: [],
  savedSearches: [],
  accountGroups: [],
  externalImagePreferences: {},
  folderAppearances: {},
};

export function initialWorkspaceState(): WorkspaceState {
  return {
    starting: true,
    startFailure: undefined,
    snapshot: initialStateSnapshot,
    demo: false,
    demoOpen: false,
    scope: {},
    folder: 'INBOX',
    exactFolder: false,
    folderList: undefined,
    inboxUnread: {},
    feed: EMPTY_FEED,
    heldRows: undefined,
    listMode: 'list',
    expandedGroups: new Set(),
    selection: undefined,
    rowMenu: undefined,
    openMessage: undefined,
    reading: 'complete',
    openRevision: 0,
    imageOverride: undefined,
    retained: undefined,
    autoAdvance: undefined,
    readingWalk: undefined,
    localSearch: EMPTY_SEARCH,
    activeSearchId: undefined,
    globalSearch: undefined,
    committedQuery: '',
    savedSearchWork: undefined,
    dialogs: [],
    foldersPaneOpen: false,
    busy: false,
    undo: undefined,
    toast: '',
    errorText: '',
    knownReroutings: [],
    connectivityProblem: undefined,
    dropTarget: undefined,
    calendarImportBusy: false,
    pendingReminder: undefined,
    appearance: loadAppearance(),
    systemDark: matchMedia('(prefers-color-scheme: dark)').matches,
    reload: 0,
    folderReload: 0,
  };
}
