import { type AccountGroup, publicAccountGroups } from '../../../shared/accounts/account-group.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import {
  accountsOf,
  idOf,
  type Participants,
  type SharedSetting,
  translateIds,
  withOtherEntries,
} from './setting-contract.ts';
import { SharedSettingsConflict, unreadableSettings } from './settings-conflict.ts';
import { fieldsOf, listOf, members } from './three-way.ts';

const MAX_GROUPS = 100;

export const accountGroups: SharedSetting<AccountGroup[]> = {
  label: 'Группы аккаунтов',
  keys: ['accountGroups'],
  empty: [],
  read(stored, mailboxes) {
    const groups = publicAccountGroups({ accounts: accountsOf(mailboxes), accountGroups: stored });
    if (mailboxes.isShared && groups.length < (stored as unknown[]).length) throw unreadableSettings();
    return groups.map((group) => ({ ...group, accountIds: translateIds(group.accountIds, mailboxes) }));
  },
  own(profile, participants) {
    const shared = sharedGroupIds(profile, participants);
    return publicAccountGroups(profile).filter(({ id }) => shared.has(id));
  },
  merge(versions, terms) {
    const merged = mergeGroups(versions, terms);
    // A group whose parent one side deleted can't be kept anywhere, and choosing a side doesn't bring the parent back.
    const usable = publicAccountGroups({ accounts: [], accountGroups: merged });
    if (usable.length < merged.length || usable.length > MAX_GROUPS) throw new SharedSettingsConflict(false);
    return merged;
  },
  write(stored, incoming, { profile, isShared, isOther, localGroupIds }) {
    const previous = profile ? publicAccountGroups(profile) : (stored as AccountGroup[]);
    const known = new Map(previous.map((group) => [group.id, group]));
    const ids = new Set(incoming.map(idOf));
    // Here they hold mailboxes that the deciding side never saw in them.
    const held = previous.filter(
      ({ id, accountIds }) => profile && !ids.has(id) && !localGroupIds.has(id) && accountIds.some(isOther),
    );
    const local = [...localGroupIds].flatMap((id) => (ids.has(id) ? [] : (known.get(id) ?? [])));
    const staying = [...local, ...held];
    for (const { id } of staying) ids.add(id);
    const groups = incoming.map((group) => {
      const members = known.get(group.id)?.accountIds ?? [];
      return { ...group, accountIds: withOtherEntries(members, group.accountIds, isOther, isShared) };
    });
    // A group of this computer alone outlives the one that it was put into.
    const own = staying.map((group) => ({
      ...group,
      parentId: group.parentId !== null && ids.has(group.parentId) ? group.parentId : null,
      accountIds: group.accountIds.filter(isOther),
    }));
    return [...groups, ...own];
  },
};

const mergeGroups = listOf(fieldsOf<AccountGroup>({ accountIds: members }), idOf);

/** A group of this computer alone is shared from when it holds a shared mailbox, and so are the groups around it. */
export function sharedGroupIds(profile: ProfileDocument, { refs, localGroupIds }: Participants): Set<string> {
  return groupsWithAncestors(
    publicAccountGroups(profile),
    ({ id, accountIds }) => !localGroupIds.has(id) || accountIds.some((member) => refs.has(member)),
  );
}

/** With the groups that only the other side has, and without the mailboxes in those. */
export function withGroupsOf(groups: AccountGroup[] = [], others: readonly AccountGroup[]): AccountGroup[] {
  const ids = new Set(groups.map(idOf));
  const missing = others.filter(({ id }) => !ids.has(id));
  return [...groups, ...missing.map((group) => ({ ...group, accountIds: [] }))];
}

/** Without the empty ones that weren't there before, or that were there only for the mailboxes they have lost. */
export function withoutUnusedGroups(
  groups: readonly AccountGroup[],
  before: readonly AccountGroup[],
  local: readonly string[] = [],
): AccountGroup[] {
  const kept = before.filter(({ id, accountIds }) => accountIds.length === 0 || !local.includes(id));
  const ids = new Set(kept.map(idOf));
  const used = groupsWithAncestors(groups, ({ id, accountIds }) => accountIds.length > 0 || ids.has(id));
  return groups.filter(({ id }) => used.has(id));
}

/** The ids of the wanted groups and of all groups around them. */
export function groupsWithAncestors(
  groups: readonly AccountGroup[],
  isWanted: (group: AccountGroup) => boolean,
): Set<string> {
  const parents = new Map(groups.map(({ id, parentId }) => [id, parentId]));
  const found = new Set<string>();
  for (const group of groups.filter(isWanted)) {
    let id: string | null | undefined = group.id;
    while (id && parents.has(id) && !found.has(id)) {
      found.add(id);
      id = parents.get(id);
    }
  }
  return found;
}
