/*
 * Derives from the state what the screen shows and which messages the feed should load. The scope
 * and the search give the accounts and criteria, these give the list query, and the query with the
 * account ids gives the signature of the view. The feed's messages are then filtered and joined
 * with held rows of the same signature. The helpers below are pure functions, wrapped in memos
 * inside the deriver, so they must return new arrays instead of changing their inputs.
 */
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { AccountGroup } from '../../shared/accounts/account-group.ts';
import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';
import type { PublicDraft } from '../../shared/compose/draft.ts';
import type { MailListQuery } from '../../shared/mail/listing.ts';
import { LOCAL_MAIL_REMINDER_SCOPE } from '../../shared/reminders/mail-reminder.ts';
import type { SavedSearch, SearchCriteria } from '../../shared/search/saved-search.ts';
import { memoizeLast } from '../kit/state/memoize.ts';
import { collectGroupAccountIds } from '../model/account-groups.ts';
import type { GroupingMode } from '../model/grouping.ts';
import { withHeldRows } from '../model/held-rows.ts';
import { messageKey } from '../model/message-keys.ts';
import { collapseEmailCopies } from '../model/message-lists.ts';
import type { OpenMessage } from '../model/open-message.ts';
import {
  buildListQuery,
  criteriaKey,
  hasSearchCriteria,
  normalizeSearchCriteria,
} from '../model/search-criteria.ts';
import type { ListSearch, MailScope, WorkspaceState } from './workspace-state.ts';

/** Everything that the screen derives from the state. */
export type WorkspaceView = ReturnType<ReturnType<typeof createViewDeriver>>;

/** Lists keep their identity while their inputs are unchanged, so React doesn't redraw them. */
export function createViewDeriver() {
  const scopedAccountsOf = memoizeLast(scopedAccounts);
  const draftsOf = memoizeLast(unscheduledDrafts);
  const scopedDraftsOf = memoizeLast(scopedDrafts);
  const foundDraftsOf = memoizeLast(foundDrafts);
  // The criteria come as a string because they are a new object at every derivation, while equal
  // strings count as the same input. The day isn't read, but a new one makes the memo build the
  // query again.
  const listQueryOf = memoizeLast(
    (key: string, _day: string): MailListQuery => buildListQuery(JSON.parse(key) as SearchCriteria),
  );
  const groupedQueryOf = memoizeLast(
    (query: MailListQuery): MailListQuery => ({ ...query, allFolders: true, groupByFolder: true }),
  );
  const wantedOf = memoizeLast(wantedMessages);
  const shownOf = memoizeLast(withHeldRows);
  // Owners are separate arguments, so the memo can compare them as strings; an array built by the
  // caller would be new each time.
  const ownersOf = memoizeLast((...owners: (string | undefined)[]) =>
    owners.filter((owner) => owner !== undefined),
  );

  function derive(state: WorkspaceState) {
    const { snapshot, scope, folder, exactFolder, globalSearch, feed } = state;
    const { accounts } = snapshot;
    const groups = snapshot.accountGroups;
    const search: ListSearch = globalSearch ?? state.localSearch;
    const inScope = scopedAccountsOf(accounts, groups, scope);
    // A global search covers all accounts. `inScope` still limits the drafts.
    const inAccounts = globalSearch ? accounts : inScope;

    const draftsView = !globalSearch && folder === 'drafts' && !exactFolder;
    const starredView = !globalSearch && folder === 'starred' && !exactFolder;
    const groupingAvailable =
      !globalSearch && !state.activeSearchId && !exactFolder && folder === 'INBOX' && inAccounts.length > 0;
    // The chosen mode stays in the state where grouping isn't available, so it applies again on
    // return to the inbox.
    const listMode: GroupingMode = groupingAvailable ? state.listMode : 'list';
    // The starred view spans all folders by itself, but an open saved search decides this through
    // its own options.
    const allFolders =
      globalSearch !== undefined ||
      Boolean(search.options.allFolders) ||
      (starredView && !state.activeSearchId);

    const criteria = viewCriteria(state, search, allFolders);
    const activeSearch = matchingSavedSearch(
      snapshot.savedSearches,
      globalSearch?.savedId ?? state.activeSearchId,
      criteria,
    );
    // Typing in a global search must not change the list query. With "inv" committed and "invoice"
    // in the field, the query stays at "inv" and `searchTyping` switches the feed off until both
    // agree.
    const committed = globalSearch ? { ...criteria, query: state.committedQuery } : criteria;
    // The date is in UTC, so the day changes at midnight UTC, and is noticed at the next
    // derivation.
    const plainQuery = listQueryOf(JSON.stringify(committed), new Date().toISOString().slice(0, 10));
    const listQuery = listMode === 'folder' ? groupedQueryOf(plainQuery) : plainQuery;

    const searchTyping = globalSearch !== undefined && globalSearch.query.trim() !== state.committedQuery;
    // A global search sets `allFolders` itself, so it is left out before checking whether the user
    // has entered any criteria.
    const { allFolders: _, ...narrowing } = criteria;
    const emptyGlobalSearch = globalSearch !== undefined && !hasSearchCriteria(narrowing);
    // Drafts come from the snapshot, so their view needs no feed.
    const liveList = !draftsView && inAccounts.length > 0;
    const listed = !emptyGlobalSearch && !searchTyping;
    const feedEnabled = liveList && listed;

    const signature = viewSignature(listQuery, inAccounts);
    // Copies of a message are collapsed only in a flat list across folders. Grouped by folder,
    // they remain so that each folder can show its own.
    const wanted = wantedOf(
      feed.messages,
      feed.kept,
      search.unreadOnly,
      starredView,
      allFolders && listMode !== 'folder',
    );
    // Rows held in another view are ignored, or they would appear in a list they don't belong to.
    const messages = shownOf(
      wanted,
      feed.messages,
      feed.replaced,
      state.heldRows?.view === signature ? state.heldRows : undefined,
    );

    /** False in the demo and in a plain browser, where no main process offers more than mail. */
    const desktop = !state.demo && window.velmora !== undefined;
    const drafts = draftsOf(snapshot);
    const draftsInScope = scopedDraftsOf(drafts, inScope);
    // Without a connection there is no owner, which also takes the synced entry out of
    // `reminderOwners`.
    const syncOwner = snapshot.sync.connected ? snapshot.sync.userId : undefined;
    return {
      accounts,
      groups,
      accountsInView: inAccounts,
      /**
       * The accounts selected in the rail. The counts beside the folders are theirs, even while a search covers all
       * accounts.
       */
      accountsInScope: inScope,
      drafts,
      draftsInScope,
      listedDrafts: foundDraftsOf(draftsInScope, search.query),
      search,
      draftsView,
      starredView,
      allFolders,
      /** Whether the list holds messages of all folders, as it also does when grouped by folder. */
      spansFolders: allFolders || listMode === 'folder',
      /** The folder to list. The starred view starts from the inbox. */
      listingFolder: starredView ? 'INBOX' : folder,
      groupingAvailable,
      listMode,
      criteria,
      listQuery,
      /** The open saved search, as long as its criteria still match the view. */
      activeSearch,
      searchTyping,
      highlightQuery: searchTyping ? '' : globalSearch ? state.committedQuery : search.query.trim(),
      emptyGlobalSearch,
      liveList,
      feedEnabled,
      modalOpen: state.dialogs.length > 0,
      /** The rows as shown. Actions on rows refer to these. */
      messages,
      /** The number of messages, without rows that only stay until the pointer has left them. */
      total: wanted.length,
      /** Identifies the view. A selection, menu or drag that began in another view is dropped. */
      signature,
      syncOwner,
      desktop,
      addressBookAvailable: desktop && !snapshot.withoutSyncService,
      reminderOwners: ownersOf(
        snapshot.mailConnections.mailReminders ? syncOwner : undefined,
        snapshot.localMailReminders ? LOCAL_MAIL_REMINDER_SCOPE : undefined,
      ),
    };
  }
  // The same state object gives the same view object, so the state must be replaced, not changed
  // in place.
  return memoizeLast(derive);
}

function scopedAccounts(
  accounts: PublicMailAccount[],
  groups: readonly AccountGroup[],
  { accountId, groupId }: MailScope,
): PublicMailAccount[] {
  // Returns the array itself, which keeps its identity for the memos that take it.
  if (!accountId && !groupId) return accounts;
  // A group wins if both ids are set.
  const ids = groupId ? collectGroupAccountIds(groups, groupId) : new Set([accountId]);
  return accounts.filter(({ id }) => ids.has(id));
}

/** The drafts without those that are scheduled to be sent. */
function unscheduledDrafts({ drafts, scheduledMail }: StateSnapshot): PublicDraft[] {
  // An entry that isn't shared hides its draft whatever its status. A shared one does so only
  // while pending or sending; after that the draft is listed again, unless it carries
  // `sharedScheduled` itself.
  const scheduled = new Set(
    scheduledMail
      .filter(({ shared, status }) => !shared || status === 'pending' || status === 'sending')
      .map(({ draftId }) => draftId),
  );
  return drafts.filter((draft) => !draft.sharedScheduled && !scheduled.has(draft.id));
}

function scopedDrafts(drafts: PublicDraft[], accounts: PublicMailAccount[]): PublicDraft[] {
  const ids = new Set(accounts.map(({ id }) => id));
  return drafts.filter(({ accountId }) => ids.has(accountId));
}

function foundDrafts(drafts: PublicDraft[], query: string): PublicDraft[] {
  // A blank query keeps all drafts, since every text includes the empty string.
  const wanted = query.trim().toLowerCase();
  // The fields are searched as one text, so a match may run across two of them: "plan anna" finds
  // the subject "Plan" sent to "Anna".
  return drafts.filter(({ subject, to, text }) =>
    [subject, to, text].join(' ').toLowerCase().includes(wanted),
  );
}

function viewCriteria(
  state: WorkspaceState,
  { query, options, unreadOnly }: ListSearch,
  allFolders: boolean,
): SearchCriteria {
  const { scope, folder, exactFolder, globalSearch } = state;
  // The view's own values come after the options and override equal names there. A global search
  // leaves out the scope and fixes the folder.
  return normalizeSearchCriteria(
    globalSearch
      ? { ...options, folder: 'INBOX', allFolders: true, query, unreadOnly }
      : { ...options, ...scope, folder, exactFolder, query, unreadOnly, allFolders },
  );
}

function matchingSavedSearch(
  searches: readonly SavedSearch[],
  id: string | undefined,
  criteria: SearchCriteria,
): SavedSearch | undefined {
  const search = id ? searches.find((candidate) => candidate.id === id) : undefined;
  // Keys are compared because the criteria are separate objects even when equal. A search that has
  // been deleted gives undefined, just like one that no longer matches.
  return search && criteriaKey(search.criteria) === criteriaKey(criteria) ? search : undefined;
}

function wantedMessages(
  messages: OpenMessage[],
  kept: ReadonlySet<string>,
  unreadOnly: boolean,
  starredOnly: boolean,
  collapseCopies: boolean,
): OpenMessage[] {
  // Both conditions must hold. With both filters on, a read message passes only if it is in `kept`
  // and also starred.
  const isWanted = (message: OpenMessage) =>
    (!unreadOnly || !message.read || kept.has(messageKey(message))) && (!starredOnly || message.starred);
  // Without a filter the same array goes on, so an unchanged list isn't copied.
  const wanted = unreadOnly || starredOnly ? messages.filter(isWanted) : messages;
  return collapseCopies ? collapseEmailCopies(wanted) : wanted;
}

/**
 * This memo is shared by all derivers. That does no harm, because a signature computed again is an
 * equal string.
 */
const viewSignature = memoizeLast((query: MailListQuery, accounts: PublicMailAccount[]) =>
  JSON.stringify([query, accounts.map(({ id }) => id)]),
);
