import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';
import type { MailAction } from '../../shared/mail/listing.ts';
import type { ReminderNotice } from '../../shared/reminders/mail-reminder.ts';
import type { ContextMenuAnchor } from '../kit/overlays/context-menu.tsx';
import { type LocalAppearance, loadAppearance } from '../model/appearance.ts';
import { EMPTY_FEED, type MailFeed } from '../model/feed-state.ts';
import type { GroupingMode } from '../model/grouping.ts';
import type { HeldRows } from '../model/held-rows.ts';
import type { FolderList } from '../model/known-folders.ts';
import type { OpenMessage } from '../model/open-message.ts';
import type { AutoAdvance, ReadingWalk } from '../model/reading-walk.ts';
import type { SearchOptions } from '../model/search-criteria.ts';
import type { MessageSelection } from '../model/selection.ts';
import type { OpenDialog } from './dialog-requests.ts';

/** The account or group that the mail view is limited to. Without either it shows all accounts. */
export type MailScope = { accountId?: string; groupId?: string };

export type ListSearch = { query: string; options: SearchOptions; unreadOnly: boolean };
type GlobalSearch = ListSearch & { savedId?: string };

type UndoRecord = { text: string; actions: MailAction[] };

export type WorkspaceState = {
  starting: boolean;
  startFailure: { text: string; retry: () => void } | undefined;
  snapshot: StateSnapshot;
  /** Set in the demo's own workspace: accounts and letters are made up, and sending and settings are disabled. */
  demo: boolean;
  /** Set in the user's workspace while the demo is shown in its place. */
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
  /** "summary": the letter could not be read, so only the list's data is shown. */
  reading: 'loading' | 'complete' | 'summary';
  /** Incremented at every opening and closing, so that answers to earlier openings are recognised and ignored. */
  openRevision: number;
  imageOverride: { key: string; enabled: boolean } | undefined;
  autoAdvance: AutoAdvance | undefined;
  readingWalk: ReadingWalk | undefined;

  /** The criteria of a saved search that is open in an account or folder view. */
  localSearch: ListSearch;
  activeSearchId: string | undefined;
  globalSearch: GlobalSearch | undefined;
  /** The query that the list was loaded for. The search field may already hold a newer one. */
  committedQuery: string;
  /** "save" while a search is being saved, or the id of the search being removed. */
  savedSearchWork: string | undefined;

  dialogs: readonly OpenDialog[];
  /** In a narrow window the folders cover the list while this is set. */
  foldersPaneOpen: boolean;
  /** Set while a bulk action or its undo is running. */
  busy: boolean;
  undo: UndoRecord | undefined;
  toast: string;
  errorText: string;
  /** Addresses whose notice about a new connection the user has closed. */
  knownReroutings: readonly string[];
  connectivityProblem: 'network' | 'server' | undefined;
  dropTarget: string | undefined;
  calendarImportBusy: boolean;
  /** The reminder whose notice was clicked, kept until no other dialog is in its way. */
  pendingReminder: ReminderNotice | undefined;

  appearance: LocalAppearance;
  systemDark: boolean;
  /** Incremented to load the message list and the folder list again. */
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
