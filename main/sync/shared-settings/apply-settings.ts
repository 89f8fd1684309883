import { type AccountGroup, publicAccountGroups } from '../../../shared/accounts/account-group.ts';
import { DEFAULT_APPEARANCE, normalizeAppearance } from '../../../shared/appearance/appearance.ts';
import type { ComposePreferences } from '../../../shared/compose/compose-preferences.ts';
import { normalizeSignatureSettings } from '../../../shared/compose/signature.ts';
import { MAX_SEARCHES, publicSavedSearches, type SavedSearch } from '../../../shared/search/saved-search.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { readSharedEntries, type SharedEntries } from '../../settings/mailbox-scope.ts';
import { recordOf } from './document-settings.ts';
import { signaturesWithTemplates } from './merge-settings.ts';
import { withOtherMembers } from './next-document.ts';
import type { GroupIds, MailboxRefs } from './own-settings.ts';
import {
  hasMailboxes,
  type MailboxSettings,
  SharedSettingsConflict,
  type WorkspaceProjection,
} from './shared-settings-record.ts';

type Options = {
  refs: MailboxRefs;
  localGroupIds: GroupIds;
  /** After a reset of the service's data only its version counts; local groups stay. */
  useRemoteOnly: boolean;
};

/** Writes merged settings into a profile. It replaces whole keys and changes nothing inside them. */
export function applyNative(profile: ProfileDocument, merged: WorkspaceProjection, options: Options): void {
  const { refs, useRemoteOnly } = options;
  const ownerId = profile.sync?.userId ?? '';
  const { appearance } = merged;
  profile.sharedPortableAppearance = { ownerId, preferences: appearance, migrated: true };
  if (Object.keys(appearance).length > 0) {
    const own = normalizeAppearance(profile.appearance) ?? DEFAULT_APPEARANCE;
    profile.appearance = { ...own, ...appearance };
  }
  const accountIds = new Map([...refs].map(([accountId, id]) => [id, accountId]));
  if (refs.size > 0 || useRemoteOnly) writeGroups(profile, merged, accountIds, options);
  if (!hasMailboxes(merged)) return;

  writeOwnerScoped(profile, merged, ownerId, [...refs.values()]);
  writeLists(profile, merged, accountIds, options);
  writeCompose(profile, merged, refs);
  writeSignatures(profile, merged, accountIds, refs);
}

type AccountIds = ReadonlyMap<string, string>;

function writeGroups(
  profile: ProfileDocument,
  { accountGroups: merged = [] }: WorkspaceProjection,
  accountIds: AccountIds,
  { refs, localGroupIds, useRemoteOnly }: Options,
): void {
  const isUnmapped = (accountId: string) => !refs.has(accountId);
  const ids = new Set(merged.map(({ id }) => id));
  const isLocal = ({ id }: AccountGroup) => localGroupIds.has(id);
  const previous = publicAccountGroups(profile).filter((group) => !useRemoteOnly || isLocal(group));
  const staying = previous.filter((group) => !ids.has(group.id) && isLocal(group));
  const groups = withOtherMembers(
    merged.map((group) => ({ ...group, accountIds: translate(group.accountIds, accountIds) })),
    previous.filter((group) => !staying.includes(group)),
    isUnmapped,
  );
  for (const { id } of staying) ids.add(id);
  // A local group outlives the shared one that it was put into.
  const local = staying.map((group) => ({
    ...group,
    parentId: group.parentId !== null && ids.has(group.parentId) ? group.parentId : null,
    accountIds: group.accountIds.filter(isUnmapped),
  }));
  keep(profile, 'accountGroups', [...groups, ...local]);
}

function writeOwnerScoped(
  profile: ProfileDocument,
  merged: MailboxSettings,
  ownerId: string,
  mailboxes: readonly string[],
): void {
  const replaced = <Entry>(stored: SharedEntries<Entry> | undefined, entries: Record<string, Entry>) => {
    const shared = readSharedEntries(stored, ownerId);
    const others = Object.entries(shared.entries).filter(([id]) => !mailboxes.includes(id));
    return {
      ownerId,
      entries: { ...Object.fromEntries(others), ...entries } as Record<string, Entry>,
      migrated: [...new Set([...shared.migrated, ...mailboxes])],
    };
  };
  const { migrated, ...looks } = replaced(profile.sharedMailboxAppearance, merged.mailboxAppearance);
  if (Object.keys(looks.entries).length > 0) profile.sharedMailboxAppearance = looks;
  else if (profile.sharedMailboxAppearance?.ownerId === ownerId) delete profile.sharedMailboxAppearance;
  profile.sharedSenderDisplayNames = replaced(profile.sharedSenderDisplayNames, merged.senderDisplayNames);
  profile.sharedExternalImagePreferences = replaced(
    profile.sharedExternalImagePreferences,
    merged.externalImagePreferences,
  );
  profile.sharedFolderAppearances = replaced(
    profile.sharedFolderAppearances,
    recordOf(mailboxes, (id) => merged.folderAppearances[id] ?? {}),
  );
}

function writeLists(
  profile: ProfileDocument,
  merged: MailboxSettings,
  accountIds: AccountIds,
  { refs, localGroupIds }: Options,
): void {
  const favorites = (profile.railFavoriteAccounts ?? []).filter((id) => !refs.has(id));
  keep(profile, 'railFavoriteAccounts', [
    ...translate(merged.railFavoriteAccounts, accountIds),
    ...favorites,
  ]);

  const shared = new Set(merged.accountGroups.map(({ id }) => id));
  const isOwn = ({ criteria: { accountId, groupId } }: SavedSearch) =>
    accountId === undefined
      ? groupId !== undefined && localGroupIds.has(groupId) && !shared.has(groupId)
      : !refs.has(accountId);
  const searches = merged.savedSearches.map((search) => {
    const accountId = accountIds.get(search.criteria.accountId ?? '');
    return accountId === undefined ? search : { ...search, criteria: { ...search.criteria, accountId } };
  });
  const all = [...searches, ...publicSavedSearches(profile.savedSearches).filter(isOwn)];
  if (all.length > MAX_SEARCHES) throw new SharedSettingsConflict(false);
  keep(profile, 'savedSearches', all);
}

function writeCompose(profile: ProfileDocument, merged: MailboxSettings, refs: MailboxRefs): void {
  const stored = profile.composePreferences ?? [];
  const entries = new Map<string, ComposePreferences>(stored.map((entry) => [entry.accountId, entry]));
  const configured = new Set(profile.configuredComposeAccounts);
  for (const [accountId, id] of refs) {
    const { recipients = [] } = entries.get(accountId) ?? {};
    const entry = merged.composePreferences.find((candidate) => candidate.accountId === id);
    if (entry) {
      entries.set(accountId, { ...entry, accountId, recipients });
      configured.add(accountId);
      continue;
    }
    configured.delete(accountId);
    if (recipients.length > 0)
      entries.set(accountId, { accountId, signature: '', templates: [], recipients });
    else entries.delete(accountId);
  }
  keep(profile, 'composePreferences', [...entries.values()]);
  keep(profile, 'configuredComposeAccounts', [...configured]);
}

function writeSignatures(
  profile: ProfileDocument,
  { signatures }: MailboxSettings,
  accountIds: AccountIds,
  refs: MailboxRefs,
): void {
  const previous = normalizeSignatureSettings(profile.mailSignatures);
  const unmapped = Object.entries(previous.accounts).filter(([id]) => !refs.has(id));
  const mapped = Object.entries(signatures.accounts).map(([id, fields]) => [
    accountIds.get(id) ?? id,
    fields,
  ]);
  const next = signaturesWithTemplates(
    { ...signatures, accounts: Object.fromEntries([...unmapped, ...mapped]) },
    previous.templates,
  );
  if (next.templates.length > 0 || 'mailSignatures' in profile) profile.mailSignatures = next;
}

/** An empty list isn't stored where none was. */
function keep<
  Name extends
    | 'accountGroups'
    | 'railFavoriteAccounts'
    | 'savedSearches'
    | 'composePreferences'
    | 'configuredComposeAccounts',
>(profile: ProfileDocument, name: Name, list: NonNullable<ProfileDocument[Name]> & unknown[]): void {
  if (list.length > 0 || name in profile) profile[name] = list;
}

function translate(ids: readonly string[], accountIds: AccountIds): string[] {
  return ids.flatMap((id) => accountIds.get(id) ?? []);
}
