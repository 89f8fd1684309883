import { type AccountGroup, publicAccountGroups } from '../../../shared/accounts/account-group.ts';
import type { Badge } from '../../../shared/accounts/badge.ts';
import {
  type AppearancePreferences,
  customAppearance,
  normalizeAppearancePatch,
} from '../../../shared/appearance/appearance.ts';
import { normalizeExternalImagePreferences } from '../../../shared/mail/external-images.ts';
import { publicSavedSearches } from '../../../shared/search/saved-search.ts';
import { sameJson } from '../../kit/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { accountFolderAppearances, cleanFolderAppearances } from '../../settings/folder-appearances.ts';
import { effectiveExternalImagePreferences } from '../../settings/image-policies.ts';
import { storedMailboxAppearance } from '../../settings/mailbox-appearances.ts';
import { readSharedEntries } from '../../settings/mailbox-scope.ts';
import { portableAppearance } from '../../settings/portable-appearance.ts';
import { accountSenderDisplayName } from '../../settings/sender-names.ts';
import { validatePreferences } from '../../settings/valid-compose-preferences.ts';
import { remapSettings } from '../settings/portable-settings.ts';
import { NO_SIGNATURES, recordOf, unlessEmpty } from './document-settings.ts';
import { hasMailboxes, type WorkspaceProjection } from './shared-settings-record.ts';
import type { Versions } from './three-way.ts';

/** Account id to connection id, for the mailboxes that take part. */
export type MailboxRefs = ReadonlyMap<string, string>;
export type GroupIds = ReadonlySet<string>;

/** The shared settings as this computer has them now. */
export function projectNative(
  profile: ProfileDocument,
  refs: MailboxRefs,
  localGroupIds: GroupIds,
): WorkspaceProjection {
  const appearance = ownAppearance(profile);
  if (refs.size === 0) return { appearance };
  const accountIds = new Map([...refs].map(([accountId, id]) => [id, accountId]));
  const ofMailboxes = <Entry>(read: (accountId: string, id: string) => Entry | null | undefined) =>
    recordOf(refs.values(), (id) => read(accountIds.get(id) ?? '', id));

  const groups = publicAccountGroups(profile);
  const shared = groupsWithAncestors(
    groups,
    ({ id, accountIds: members }) => !localGroupIds.has(id) || members.some((member) => refs.has(member)),
  );
  const compose = profile.composePreferences ?? [];
  for (const entry of compose) if (refs.has(entry.accountId)) validatePreferences(entry);
  const {
    accountGroups = [],
    savedSearches = [],
    railFavoriteAccounts = [],
    composePreferences = [],
    mailSignatures = NO_SIGNATURES,
    externalImagePreferences = {},
  } = remapSettings({
    settings: {
      accountGroups: groups.filter(({ id }) => shared.has(id)),
      savedSearches: publicSavedSearches(profile.savedSearches).filter(
        ({ criteria: { groupId } }) => !groupId || shared.has(groupId) || !localGroupIds.has(groupId),
      ),
      railFavoriteAccounts: profile.railFavoriteAccounts,
      composePreferences: compose,
      mailSignatures: profile.mailSignatures,
      externalImagePreferences: effectiveExternalImagePreferences(profile),
    },
    accounts: profile.accounts,
    targets: refs,
    configured: new Set(profile.configuredComposeAccounts),
  });
  return {
    appearance,
    mailboxAppearance: ofMailboxes((_, id) => unlessEmpty(storedMailboxAppearance(profile, id))),
    senderDisplayNames: ofMailboxes((accountId) => accountSenderDisplayName(profile, accountId)),
    folderAppearances: ofMailboxes((accountId) =>
      unlessEmpty(cleanFolderAppearances(accountFolderAppearances(profile, accountId), true)),
    ),
    externalImagePreferences,
    accountGroups,
    railFavoriteAccounts,
    savedSearches,
    composePreferences,
    signatures: mailSignatures,
  };
}

function ownAppearance(profile: ProfileDocument): Partial<AppearancePreferences> {
  const shared = portableAppearance(profile);
  const patch = normalizeAppearancePatch(shared?.preferences);
  return shared?.migrated ? patch : { ...customAppearance(profile.appearance), ...patch };
}

/**
 * Ours without what a mailbox still has from before it was shared, where the service already knows better: an old value
 * that nobody touched must not win over one that was chosen in another client.
 */
export function withoutSupersededLegacySettings(
  profile: ProfileDocument,
  refs: MailboxRefs,
  { base, own, web }: Pick<Versions<WorkspaceProjection>, 'base' | 'own' | 'web'>,
): WorkspaceProjection {
  const appearance = withoutSupersededLegacyAppearance(profile, { base, own, web });
  if (!hasMailboxes(base) || !hasMailboxes(own) || !hasMailboxes(web)) return { ...own, appearance };
  const userId = profile.sync?.userId;
  const names = readSharedEntries(profile.sharedSenderDisplayNames, userId);
  const policies = readSharedEntries(profile.sharedExternalImagePreferences, userId);
  const marks = readSharedEntries(profile.sharedFolderAppearances, userId);
  const trimmed = {
    senderDisplayNames: { ...own.senderDisplayNames },
    externalImagePreferences: { ...own.externalImagePreferences },
    folderAppearances: { ...own.folderAppearances },
  };
  for (const [accountId, id] of refs) {
    const isNewOnService = (name: 'senderDisplayNames' | 'externalImagePreferences') =>
      base[name][id] === undefined && web[name][id] !== undefined;
    if (
      !names.migrated.includes(id) &&
      names.entries[id] === undefined &&
      isNewOnService('senderDisplayNames')
    ) {
      delete trimmed.senderDisplayNames[id];
    }
    const policy = profile.externalImagePreferences?.[accountId];
    const hasOldPolicy =
      policy && sameJson(own.externalImagePreferences[id], normalizeExternalImagePreferences(policy));
    if (!policies.migrated.includes(id) && hasOldPolicy && isNewOnService('externalImagePreferences')) {
      delete trimmed.externalImagePreferences[id];
    }
    const theirs = web.folderAppearances[id];
    if (marks.migrated.includes(id) || !theirs) continue;
    const old = cleanFolderAppearances(profile.folderAppearances?.[accountId]);
    const isSuperseded = ([path, mark]: [string, Badge]) =>
      memberOf(base.folderAppearances[id], path) === undefined &&
      sameJson(memberOf(theirs, path), {}) &&
      sameJson(memberOf(old, path), mark);
    const kept = Object.entries(own.folderAppearances[id] ?? {}).filter((entry) => !isSuperseded(entry));
    if (kept.length > 0) trimmed.folderAppearances[id] = Object.fromEntries(kept);
    else delete trimmed.folderAppearances[id];
  }
  return { ...own, ...trimmed, appearance };
}

function withoutSupersededLegacyAppearance(
  profile: ProfileDocument,
  { base, own, web }: Pick<Versions<WorkspaceProjection>, 'base' | 'own' | 'web'>,
): Partial<AppearancePreferences> {
  const shared = portableAppearance(profile);
  if (shared?.migrated) return own.appearance;
  const isKept = (field: string) =>
    field in (shared?.preferences ?? {}) || field in base.appearance || !(field in web.appearance);
  return Object.fromEntries(Object.entries(own.appearance).filter(([field]) => isKept(field)));
}

/** After a reset of the service's data, the groups that nobody else has ever had stay on this computer. */
export function resetLocalGroupIds(profile: ProfileDocument, refs: MailboxRefs): GroupIds {
  const applied = new Set(profile.workspaceSync?.applied.accountGroups?.map(({ id }) => id));
  return groupsWithAncestors(
    publicAccountGroups(profile),
    ({ id, accountIds }) =>
      accountIds.some((accountId) => !refs.has(accountId)) || (!applied.has(id) && accountIds.length === 0),
  );
}

/** The ids of the wanted groups and of all groups around them. */
function groupsWithAncestors(
  groups: readonly AccountGroup[],
  isWanted: (group: AccountGroup) => boolean,
): Set<string> {
  const parents = new Map(groups.map(({ id, parentId }) => [id, parentId]));
  const found = new Set<string>();
  for (const group of groups.filter(isWanted)) {
    let id: string | null | undefined = group.id;
    while (id && !found.has(id)) {
      found.add(id);
      id = parents.get(id);
    }
  }
  return found;
}

/** A folder may be called like a member that every object has. */
function memberOf<Entry>(record: Record<string, Entry> | undefined, key: string): Entry | undefined {
  return record && Object.hasOwn(record, key) ? record[key] : undefined;
}
