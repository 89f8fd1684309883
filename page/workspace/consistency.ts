import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';
import type { SavedSearch } from '../../shared/search/saved-search.ts';
import { messageKey } from '../model/message-keys.ts';
import { criteriaKey } from '../model/search-criteria.ts';
import type { MessageSelection } from '../model/selection.ts';
import { sanitizeUnreadCounts } from '../model/unread-counts.ts';
import type { OpenDialog } from './dialog-requests.ts';
import { listLeft, readerClosed } from './navigation.ts';
import type { WorkspaceCore } from './workspace-core.ts';
import { EMPTY_SEARCH, type WorkspaceState } from './workspace-state.ts';
import type { WorkspaceView } from './workspace-view.ts';

type Change = Partial<WorkspaceState> | undefined;
/** A change of the state that must follow from an outside change, such as a listing, a snapshot or another view. */
type Rule = (before: WorkspaceState, state: WorkspaceState, view: WorkspaceView) => Change;

const RULES: Rule[] = [
  countUnread,
  endUseOfOldSignIn,
  leaveRemovedAccount,
  leaveLetterOfRemovedAccount,
  followListedMessage,
  leaveForeignMessage,
  leaveVanishedFolder,
  keepSelectionListed,
  followMovedSearch,
  closeGroundlessDialogs,
];

/** Applies the rules after every change of the state, until `signal` ends. */
export function keepConsistent(core: WorkspaceCore, signal: AbortSignal): void {
  let known = core.get();
  const unsubscribe = core.subscribe(() => {
    const before = known;
    known = core.get();
    for (const rule of RULES) {
      const change = rule(before, core.get(), core.view());
      if (change) core.set(change);
    }
  });
  signal.addEventListener('abort', unsubscribe);
}

function countUnread(before: WorkspaceState, { feed, inboxUnread }: WorkspaceState): Change {
  if (feed.inboxUnread === before.feed.inboxUnread) return undefined;
  return { inboxUnread: { ...inboxUnread, ...sanitizeUnreadCounts(feed.inboxUnread) } };
}

/**
 * When a mailbox signs in by another method, its messages are numbered anew, so references to the old numbers are dropped.
 */
function endUseOfOldSignIn(before: WorkspaceState, state: WorkspaceState): Change {
  const { accounts } = state.snapshot;
  if (accounts === before.snapshot.accounts) return undefined;
  const epochs = new Map(
    before.snapshot.accounts.map(({ id, cloudConnection }) => [id, cloudConnection?.methodEpoch]),
  );
  const changed = new Set(
    accounts
      .filter(({ id, cloudConnection }) => epochs.has(id) && epochs.get(id) !== cloudConnection?.methodEpoch)
      .map(({ id }) => id),
  );
  if (changed.size === 0) return undefined;
  const { openMessage, reading, scope } = state;
  const closes = openMessage ? changed.has(openMessage.accountId) : reading === 'loading';
  const reader = closes ? readerClosed(state) : {};
  const dialogs = (reader.dialogs ?? state.dialogs).filter(({ key }) => key !== 'move');
  const common = { ...reader, selection: undefined, undo: undefined, rowMenu: undefined, dialogs };
  if (!scope.accountId || !changed.has(scope.accountId)) return common;
  return {
    ...common,
    folder: 'INBOX',
    exactFolder: false,
    folderList: undefined,
    dialogs: dialogs.filter(({ key }) => key !== 'folder' && key !== 'folderAppearance'),
  };
}

/** When the selected mailbox is removed, the view returns to all mail. */
function leaveRemovedAccount(before: WorkspaceState, state: WorkspaceState): Change {
  const { scope, snapshot, activeSearchId } = state;
  const isKnown = ({ accounts }: StateSnapshot) => accounts.some(({ id }) => id === scope.accountId);
  if (snapshot === before.snapshot || !isKnown(before.snapshot) || isKnown(snapshot)) return undefined;
  return {
    ...listLeft(state),
    ...(activeSearchId && { activeSearchId: undefined, localSearch: EMPTY_SEARCH }),
    scope: {},
    folder: 'INBOX',
    exactFolder: false,
    folderList: undefined,
  };
}

function leaveLetterOfRemovedAccount(before: WorkspaceState, state: WorkspaceState): Change {
  const { openMessage, snapshot } = state;
  if (!openMessage || snapshot.accounts === before.snapshot.accounts) return undefined;
  return snapshot.accounts.some(({ id }) => id === openMessage.accountId) ? undefined : readerClosed(state);
}

/** Updates the open letter when its row moves, changes its flags or disappears. */
function followListedMessage(before: WorkspaceState, state: WorkspaceState, view: WorkspaceView): Change {
  const { openMessage, feed, reading } = state;
  if (!openMessage || !view.feedEnabled || feed === before.feed) return undefined;
  const key = messageKey(openMessage);
  const settled = feed.replaced.get(key);
  if (settled) {
    const { id, folder, uid, uidValidity, read, starred } = settled;
    const { imageOverride } = state;
    return {
      openMessage: { ...openMessage, id, folder, uid, ...(uidValidity && { uidValidity }), read, starred },
      ...(imageOverride && { imageOverride: { ...imageOverride, key: messageKey(settled) } }),
    };
  }
  if (feed.removedKeys.has(messageKey(openMessage))) return readerClosed(state);
  if (reading === 'loading' || feed.messages === before.feed.messages) return undefined;
  const row = feed.messages.find((message) => messageKey(message) === key);
  if (!row || (row.read === openMessage.read && row.starred === openMessage.starred)) return undefined;
  return { openMessage: { ...openMessage, read: row.read, starred: row.starred } };
}

function leaveForeignMessage(_: WorkspaceState, state: WorkspaceState, view: WorkspaceView): Change {
  const { openMessage, scope } = state;
  if (!openMessage || !scope.groupId || view.accountsInView.some(({ id }) => id === openMessage.accountId)) {
    return undefined;
  }
  return readerClosed(state);
}

/** Leaves a folder that was deleted elsewhere or that the server refused to create. An open letter stays open. */
function leaveVanishedFolder(before: WorkspaceState, state: WorkspaceState): Change {
  const { folderList, folder, exactFolder, scope, openMessage, activeSearchId, globalSearch } = state;
  if (folderList === before.folderList || !folderList || folderList.error) return undefined;
  if (!exactFolder || openMessage || activeSearchId || globalSearch) return undefined;
  const lists = (list: WorkspaceState['folderList']) =>
    list?.accountId === scope.accountId && list?.folders.some(({ path }) => path === folder);
  if (!lists(before.folderList) || lists(folderList)) return undefined;
  return { ...listLeft(state), folder: 'INBOX', exactFolder: false };
}

function keepSelectionListed(before: WorkspaceState, state: WorkspaceState, view: WorkspaceView): Change {
  const { selection, rowMenu, feed, heldRows } = state;
  // An empty search only covers the list, so the selection below it stays.
  if (view.emptyGlobalSearch) return undefined;
  if (!selection) return rowMenu ? { rowMenu: undefined } : undefined;
  if (selection.view !== view.signature) return { selection: undefined, rowMenu: undefined };
  if (rowMenu && (view.modalOpen || !selection.keys.has(rowMenu.key))) return { rowMenu: undefined };
  const isSameList = feed === before.feed && heldRows === before.heldRows;
  if (feed.loading || isSameList || selection.keys.size === 0) return undefined;
  if (selection.sender) return withoutRemoved(selection, feed.removedKeys);
  const listed = new Set(view.messages.map(messageKey));
  const keys = new Set<string>();
  for (const key of selection.keys) {
    const settled = feed.replaced.get(key);
    const current = settled ? messageKey(settled) : key;
    if (listed.has(current)) keys.add(current);
  }
  if (keys.size === selection.keys.size && keys.isSubsetOf(selection.keys)) return undefined;
  return keys.size > 0 ? { selection: { ...selection, keys } } : { selection: undefined, rowMenu: undefined };
}

/** A sender selection includes letters on other pages, so only letters that are known to be gone leave it. */
function withoutRemoved(selection: MessageSelection, removedKeys: ReadonlySet<string>): Change {
  const { sender, keys } = selection;
  const gone = [...(sender?.messages ?? [])].filter(([, message]) => removedKeys.has(messageKey(message)));
  const kept = keys.difference(new Set(gone.map(([key]) => key)));
  if (kept.size === keys.size) return undefined;
  return kept.size > 0
    ? { selection: { ...selection, keys: kept } }
    : { selection: undefined, rowMenu: undefined };
}

/** When a folder is renamed or moved elsewhere, an open saved search follows it. */
function followMovedSearch(before: WorkspaceState, state: WorkspaceState): Change {
  const { activeSearchId, scope, folder, exactFolder, snapshot, globalSearch } = state;
  if (!activeSearchId || globalSearch || snapshot.savedSearches === before.snapshot.savedSearches)
    return undefined;
  const find = (searches: SavedSearch[]) => searches.find(({ id }) => id === activeSearchId)?.criteria;
  const old = find(before.snapshot.savedSearches);
  const now = find(snapshot.savedSearches);
  if (!old?.accountId || !now || old.folder === now.folder) return undefined;
  const shown =
    old.accountId === scope.accountId &&
    old.groupId === scope.groupId &&
    old.folder === folder &&
    Boolean(old.exactFolder) === exactFolder;
  if (!shown || criteriaKey({ ...old, folder: now.folder }) !== criteriaKey(now)) return undefined;
  return { ...listLeft(state), folder: now.folder };
}

function closeGroundlessDialogs(_: WorkspaceState, state: WorkspaceState, view: WorkspaceView): Change {
  const dialogs = state.dialogs.filter((dialog) => hasGround(dialog, state, view));
  return dialogs.length < state.dialogs.length ? { dialogs } : undefined;
}

function hasGround({ key, request }: OpenDialog, state: WorkspaceState, view: WorkspaceView): boolean {
  if (key === 'mailReminders') return view.reminderOwners.length > 0;
  if (key === 'mailReminder') return view.reminderOwners.includes(request.syncOwner);
  if (key === 'addressBook') return view.addressBookAvailable && view.syncOwner !== undefined;
  if (key === 'accountSettings') return state.snapshot.accounts.some(({ id }) => id === request.accountId);
  if (key === 'attachmentPreview') {
    const { openMessage } = state;
    const sameMessage = openMessage && messageKey(openMessage) === messageKey(request.attachment);
    return Boolean(sameMessage) && request.owner === view.syncOwner;
  }
  return true;
}
