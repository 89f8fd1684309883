import { randomUUID } from 'node:crypto';
import type { AccountGroup } from '../../../shared/accounts/account-group.ts';
import { normalizeSignatureSettings } from '../../../shared/compose/signature.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { MAX_SEARCHES, type SavedSearch } from '../../../shared/search/saved-search.ts';
import { sameJson } from '../../kit/json-document.ts';
import { LISTS, type Mailboxes, RECORDS, readList, readMap } from './document-settings.ts';
import { signaturesWithTemplates } from './merge-settings.ts';
import type { WorkspaceDocument } from './sealed-workspace.ts';
import { hasMailboxes, SharedSettingsConflict, type WorkspaceProjection } from './shared-settings-record.ts';

/** The document with the merged settings. What this program doesn't know, and other mailboxes, stay as they are. */
export function remoteState(
  document: WorkspaceDocument,
  merged: WorkspaceProjection,
  mailboxes: Mailboxes,
): WorkspaceDocument {
  const next: WorkspaceDocument = { ...document };
  if ('appearance' in document || Object.keys(merged.appearance).length > 0) {
    next.appearance = merged.appearance;
  }
  if (!hasMailboxes(merged)) return next;
  const isOther = (id: unknown) => !mailboxes.has(String(id));
  const withOthers = (stored: unknown, entries: JsonRecord): JsonRecord => ({
    ...Object.fromEntries(Object.entries(readMap(stored)).filter(([id]) => isOther(id))),
    ...entries,
  });

  const previous = normalizeSignatureSettings(document.signatures);
  const { templates, accounts, groups } = merged.signatures;
  const others = Object.entries(previous.accounts).filter(([id]) => isOther(id));
  const signatures = signaturesWithTemplates(
    { templates, groups, accounts: { ...Object.fromEntries(others), ...accounts } },
    previous.templates,
  );
  if (!sameJson(signatures, previous)) next.signatures = { ...signatures, revision: randomUUID() };

  const lists = {
    accountGroups: withOtherMembers(
      merged.accountGroups,
      readList(document.accountGroups) as AccountGroup[],
      isOther,
    ),
    railFavoriteAccounts: inTheirPlaces(
      readList(document.railFavoriteAccounts),
      merged.railFavoriteAccounts,
      isOther,
    ),
    savedSearches: inTheirPlaces(readList(document.savedSearches), merged.savedSearches, (search) =>
      isOfOthers(search, mailboxes),
    ),
    composePreferences: mergedCompose(document, merged.composePreferences, mailboxes),
  };
  if (lists.savedSearches.length > MAX_SEARCHES) throw new SharedSettingsConflict(false);
  for (const name of LISTS) if (name in document || lists[name].length > 0) next[name] = lists[name];
  for (const name of RECORDS) {
    const entries = withOthers(document[name], merged[name]);
    if (name in document || Object.keys(entries).length > 0) next[name] = entries;
  }
  return next;
}

/**
 * The merged groups with the members that the other side doesn't know. Members stay where they were: two devices with
 * different mailboxes would otherwise reorder the list for each other for ever.
 */
export function withOtherMembers(
  merged: readonly AccountGroup[],
  previous: readonly AccountGroup[],
  isOther: (accountId: string) => boolean,
): AccountGroup[] {
  const ids = new Set(merged.map(({ id }) => id));
  // Removing it from here would take it from mailboxes that the deciding side never saw in it.
  if (previous.some(({ id, accountIds }) => !ids.has(id) && accountIds.some(isOther))) {
    throw new SharedSettingsConflict(false);
  }
  const known = new Map(previous.map((group) => [group.id, group]));
  return merged.map((group) => ({
    ...group,
    accountIds: inTheirPlaces(known.get(group.id)?.accountIds ?? [], group.accountIds, isOther),
  }));
}

/** The new entries in the places of the old ones; those of others stay where they are. */
function inTheirPlaces<Entry>(
  previous: readonly Entry[],
  entries: readonly Entry[],
  isOther: (entry: Entry) => boolean,
): Entry[] {
  const next = [...entries];
  return [...previous.flatMap((entry) => (isOther(entry) ? [entry] : next.splice(0, 1))), ...next];
}

/** The browser remembers recipients in the same entries; those stay. */
function mergedCompose(
  document: WorkspaceDocument,
  merged: readonly { accountId: string }[],
  mailboxes: Mailboxes,
): unknown[] {
  const stored = readList(document.composePreferences).filter(isRecord);
  const entries = new Map(stored.map((entry) => [String(entry.accountId), entry]));
  for (const accountId of mailboxes) {
    const { recipients } = entries.get(accountId) ?? {};
    const entry = merged.find((candidate) => candidate.accountId === accountId);
    if (entry) entries.set(accountId, { ...entry, recipients: recipients ?? [] });
    else if (Array.isArray(recipients) && recipients.length > 0) {
      entries.set(accountId, { accountId, signature: '', templates: [], recipients });
    } else entries.delete(accountId);
  }
  return [...entries.values()];
}

function isOfOthers(search: unknown, mailboxes: Mailboxes): boolean {
  const { accountId } = (search as SavedSearch | undefined)?.criteria ?? {};
  return accountId !== undefined && !mailboxes.has(accountId);
}
