import {
  type AccountGroup,
  groupDescendants,
  inSoundPlaces,
  storedAccountGroups,
} from '../../../shared/accounts/account-group.ts';
import { stableJson } from '../../kit/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import {
  accountsOf,
  idOf,
  type MailboxRefs,
  type Participants,
  type SharedSetting,
  translateIds,
} from './setting-contract.ts';
import { fieldsOf, listOf, members, within } from './three-way.ts';

const MAX_GROUPS = 100;

export const accountGroups: SharedSetting<AccountGroup[]> = {
  label: 'Группы аккаунтов',
  keys: ['accountGroups'],
  empty: [],
  read(stored, mailboxes) {
    const groups = storedAccountGroups({ accounts: accountsOf(mailboxes), accountGroups: stored });
    return groups.map((group) => ({ ...group, accountIds: translateIds(group.accountIds, mailboxes) }));
  },
  own(profile, participants) {
    const shared = sharedGroupIds(profile, participants);
    return storedAccountGroups(profile).filter(({ id }) => shared.has(id));
  },
  merge: within(
    (versions, terms) =>
      inSoundPlaces(mergeGroups(versions, terms), (id) => terms.isUnread?.([...terms.way, id]) ?? false),
    (groups, beside) => groups.length + beside <= MAX_GROUPS,
  ),
  write(_, incoming, { profile, isOther, localGroupIds }) {
    const previous = storedAccountGroups(profile);
    const known = new Map(previous.map((group) => [group.id, group]));
    const ids = new Set(incoming.map(idOf));
    // Groups can hold mailboxes that the other side doesn't know.
    const staying = previous.filter(
      ({ id, accountIds }) => !ids.has(id) && (localGroupIds.has(id) || accountIds.some(isOther)),
    );
    for (const { id } of staying) ids.add(id);
    const groups = incoming.map((group) => {
      const members = known.get(group.id)?.accountIds ?? [];
      return { ...group, accountIds: [...group.accountIds, ...members.filter(isOther)] };
    });
    // A local group stays even if its parent is deleted.
    const own = staying.map((group) => ({
      ...group,
      parentId: group.parentId !== null && ids.has(group.parentId) ? group.parentId : null,
      accountIds: group.accountIds.filter(isOther),
    }));
    return [...groups, ...own];
  },
};

const mergeGroups = listOf(fieldsOf<AccountGroup>({ accountIds: members }), idOf);

/** Joins equal groups that were made on two computers: ours takes the id of theirs in all settings. */
export function joinSameGroups(
  profile: ProfileDocument,
  theirs: readonly AccountGroup[],
  refs: MailboxRefs,
): void {
  const contentOf = ({ id, accountIds, ...rest }: AccountGroup) => stableJson([rest, accountIds.toSorted()]);
  const isIn = (groups: readonly AccountGroup[], { id }: AccountGroup) => groups.some((one) => one.id === id);
  let ours = storedAccountGroups(profile);
  // Parents come first, because equal groups must have the same parent.
  for (const twin of groupDescendants(theirs, null)) {
    if (isIn(ours, twin)) continue;
    const group = ours.find((one) => {
      const accountIds = translateIds(one.accountIds, { ids: refs });
      return !isIn(theirs, one) && contentOf({ ...one, accountIds }) === contentOf(twin);
    });
    if (!group) continue;
    const { accountGroups, savedSearches, mailSignatures } = profile;
    const settings = JSON.stringify({ accountGroups, savedSearches, mailSignatures });
    Object.assign(profile, JSON.parse(settings.replaceAll(group.id, twin.id)));
    ours = storedAccountGroups(profile);
  }
}

/** Returns the groups to share: a local group is shared once it or a subgroup holds a shared mailbox. */
export function sharedGroupIds(profile: ProfileDocument, { refs, localGroupIds }: Participants): Set<string> {
  return groupsWithAncestors(
    storedAccountGroups(profile),
    ({ id, accountIds }) => !localGroupIds.has(id) || accountIds.some((member) => refs.has(member)),
  );
}

/** Adds the groups that only the other side has, without their mailboxes. */
export function withGroupsOf(groups: AccountGroup[] = [], others: readonly AccountGroup[]): AccountGroup[] {
  const ids = new Set(groups.map(idOf));
  const missing = others.filter(({ id }) => !ids.has(id));
  return [...groups, ...missing.map((group) => ({ ...group, accountIds: [] }))];
}

/** Removes empty groups that are new, or that were made here only for mailboxes that have left. */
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

/** Returns the ids of the wanted groups and of all their ancestors. */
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
