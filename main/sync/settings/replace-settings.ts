import {
  type AccountGroup,
  groupDescendants,
  publicAccountGroups,
} from '../../../shared/accounts/account-group.ts';
import type { ComposePreferences } from '../../../shared/compose/compose-preferences.ts';
import { normalizeSignatureSettings, type SignatureSettings } from '../../../shared/compose/signature.ts';
import { notificationPreferences } from '../../../shared/notices/notification-preferences.ts';
import { isRecord } from '../../../shared/records.ts';
import { mailRules } from '../../../shared/rules/mail-rule.ts';
import { MAX_SEARCHES, publicSavedSearches } from '../../../shared/search/saved-search.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { storeMailRules } from '../../rules/stored-mail-rules.ts';
import type { PortableComposePreferences, SyncSettings } from './portable-settings.ts';

/** The accounts that both sides have, by their ids here. */
type Scope = ReadonlySet<string>;

/** Writes the given sections into the profile; they name accounts by their ids here and only those in the scope. */
export function replaceSettings(profile: ProfileDocument, incoming: SyncSettings, scope: Scope): void {
  const isOwn = (id: unknown) =>
    profile.accounts.some((account) => account.id === id && !scope.has(account.id));
  const replaceAccountRecords = <Entry>(
    entries: Record<string, Entry>,
    stored: unknown,
  ): Record<string, Entry> => {
    const kept = Object.entries(isRecord(stored) ? stored : {}).filter(([id]) => isOwn(id));
    return { ...(Object.fromEntries(kept) as Record<string, Entry>), ...entries };
  };
  const groupsBefore = publicAccountGroups(profile);

  if (incoming.appearance) profile.appearance = incoming.appearance;
  if (incoming.accountGroups) {
    profile.accountGroups = replaceGroups(groupsBefore, incoming.accountGroups, isOwn);
    profile.accountGroups = publicAccountGroups(profile);
  }
  if (incoming.mailRules) {
    const own = mailRules(profile.mailRules, profile.accounts).filter(({ accountId }) => isOwn(accountId));
    storeMailRules(profile, mailRules(replaceScopedEntries(incoming.mailRules, own), profile.accounts, true));
  }
  if (incoming.externalImagePreferences) {
    profile.externalImagePreferences = replaceAccountRecords(
      incoming.externalImagePreferences,
      profile.externalImagePreferences,
    );
  }
  if (incoming.folderAppearances) {
    profile.folderAppearances = replaceAccountRecords(incoming.folderAppearances, profile.folderAppearances);
  }
  if (incoming.notificationPreferences) {
    const { accountIds } = notificationPreferences(profile.notificationPreferences, profile.accounts);
    profile.notificationPreferences = {
      ...incoming.notificationPreferences,
      accountIds: [...incoming.notificationPreferences.accountIds, ...accountIds.filter(isOwn)],
    };
  }
  if (incoming.savedSearches) {
    const own = publicSavedSearches(profile.savedSearches).filter(({ criteria }) =>
      isOwn(criteria.accountId),
    );
    const searches = replaceScopedEntries(incoming.savedSearches, own);
    if (searches.length > MAX_SEARCHES) {
      throw new UserError('При объединении получилось больше 30 сохранённых поисков.');
    }
    profile.savedSearches = searches;
  }
  if (incoming.composePreferences) replaceComposePreferences(profile, incoming.composePreferences, scope);
  if (incoming.mailSignatures) {
    profile.mailSignatures = mergeSignatures({
      stored: normalizeSignatureSettings(profile.mailSignatures),
      incoming: incoming.mailSignatures,
      groupsBefore,
      groups: publicAccountGroups(profile),
      incomingGroups: new Set(incoming.accountGroups?.map(({ id }) => id)),
      scope,
      isOwn,
    });
  }
  if (incoming.railFavoriteAccounts) {
    const { railFavoriteAccounts: stored } = profile;
    const own = Array.isArray(stored) ? stored.filter(isOwn) : [];
    profile.railFavoriteAccounts = [...new Set([...incoming.railFavoriteAccounts, ...own])];
  }
}

function replaceScopedEntries<Entry extends { id: string }>(entries: Entry[], others: Entry[]): Entry[] {
  const ids = new Set(entries.map(({ id }) => id));
  return [...entries, ...others.filter(({ id }) => !ids.has(id))];
}

/** A group that holds an account of this computer alone survives with it, and so do the groups around it. */
function replaceGroups(
  stored: readonly AccountGroup[],
  incoming: readonly AccountGroup[],
  isOwn: (accountId: string) => boolean,
): AccountGroup[] {
  const known = new Map(stored.map((group) => [group.id, group]));
  const ownMembers = (id: string) => known.get(id)?.accountIds.filter(isOwn) ?? [];
  const merged = new Map(
    incoming.map((group) => [
      group.id,
      { ...group, accountIds: [...group.accountIds, ...ownMembers(group.id)] },
    ]),
  );
  for (const holder of stored) {
    if (ownMembers(holder.id).length === 0) continue;
    let group: AccountGroup | undefined = holder;
    while (group && !merged.has(group.id)) {
      merged.set(group.id, { ...group, accountIds: ownMembers(group.id) });
      group = group.parentId === null ? undefined : known.get(group.parentId);
    }
  }
  return [...merged.values()];
}

function replaceComposePreferences(
  profile: ProfileDocument,
  incoming: readonly PortableComposePreferences[],
  scope: Scope,
): void {
  const stored = Array.isArray(profile.composePreferences) ? profile.composePreferences : [];
  const entries = new Map<string, ComposePreferences>(stored.map((entry) => [entry.accountId, entry]));
  const configured = new Set(profile.configuredComposeAccounts);
  for (const accountId of scope) {
    const entry = entries.get(accountId);
    const { recipients = [] } = entry ?? {};
    const next = incoming.find((candidate) => candidate.accountId === accountId);
    if (next) configured.add(accountId);
    else configured.delete(accountId);
    if (next) entries.set(accountId, { ...next, recipients });
    else if (entry) entries.set(accountId, { accountId, signature: '', templates: [], recipients });
  }
  profile.composePreferences = [...entries.values()];
  profile.configuredComposeAccounts = [...configured];
}

type SignatureMerge = {
  stored: SignatureSettings;
  incoming: SignatureSettings;
  groupsBefore: readonly AccountGroup[];
  groups: readonly AccountGroup[];
  /** The groups whose choice the incoming settings decide. */
  incomingGroups: ReadonlySet<string>;
  scope: Scope;
  isOwn(accountId: string): boolean;
};

function mergeSignatures(merge: SignatureMerge): SignatureSettings {
  const { stored, incoming, groupsBefore, groups, incomingGroups, scope, isOwn } = merge;
  const holdsOwn = (id: string) => holdsAny(groups, id, isOwn);
  const heldShared = (id: string) => holdsAny(groupsBefore, id, (accountId) => scope.has(accountId));
  const accounts = Object.entries(stored.accounts).filter(([id]) => isOwn(id));
  const kept = Object.entries(stored.groups).filter(
    ([id]) => !incomingGroups.has(id) && holdsOwn(id) && !heldShared(id),
  );

  const named = new Set([...accounts.map(([, entry]) => entry.templateId), ...kept.map(([, id]) => id)]);
  const known = new Set(groups.map(({ id }) => id));
  const choices = [...kept, ...Object.entries(incoming.groups)].filter(([id]) => known.has(id));
  return normalizeSignatureSettings({
    templates: replaceScopedEntries(
      incoming.templates,
      stored.templates.filter(({ id }) => named.has(id)),
    ),
    accounts: { ...Object.fromEntries(accounts), ...incoming.accounts },
    groups: Object.fromEntries(choices),
  });
}

/** Whether the group or one below it holds an account of the kind. */
function holdsAny(groups: readonly AccountGroup[], id: string, isWanted: (accountId: string) => boolean) {
  const group = groups.find((candidate) => candidate.id === id);
  return [...(group ? [group] : []), ...groupDescendants(groups, id)].some(({ accountIds }) =>
    accountIds.some(isWanted),
  );
}
