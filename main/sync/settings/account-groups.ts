import { type AccountGroup, publicAccountGroups } from '../../../shared/accounts/account-group.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { SharedSettingsConflict, unreadableSettings } from './settings-conflict.ts';
import {
  accountsOf,
  type CopiedAndShared,
  idOf,
  type Participants,
  translateIds,
  withOtherEntries,
} from './synced-setting.ts';
import { fieldsOf, listOf, members, unlessNew } from './three-way.ts';
import type { Part } from './unshared-part.ts';

const MAX_GROUPS = 100;

const part: Part<AccountGroup[]> = {
  of(groups, isWanted) {
    const held = groupsWithAncestors(groups, ({ accountIds }) => accountIds.some(isWanted));
    return groups
      .filter(({ id }) => held.has(id))
      .map((group) => ({ ...group, accountIds: group.accountIds.filter(isWanted) }));
  },
  into(groups, part, isWanted, isLocal = () => false) {
    const shares = new Map(part.map((group) => [group.id, group.accountIds]));
    const added = part.filter(({ id }) => !groups.some((group) => group.id === id));
    const next = groups.map((group) => {
      const others = group.accountIds.filter((mailbox) => !isWanted(mailbox));
      return { ...group, accountIds: [...others, ...(shares.get(group.id) ?? [])] };
    });
    // The others deleted the group: it was here only for the mailboxes that it loses now.
    const held = new Set(groups.filter(({ accountIds }) => accountIds.length > 0).map(idOf));
    const isLeft = ({ id, accountIds }: AccountGroup) =>
      accountIds.length > 0 || !held.has(id) || !isLocal(id);
    const staying = groupsWithAncestors([...next, ...added], isLeft);
    return [...next.filter(({ id }) => staying.has(id)), ...added];
  },
  proper: (groups) =>
    Object.fromEntries(
      groups.flatMap(({ id, accountIds }) => (accountIds.length > 0 ? [[id, accountIds.toSorted()]] : [])),
    ),
};

export const accountGroups: CopiedAndShared<AccountGroup[]> = {
  label: 'Группы аккаунтов',
  keys: ['accountGroups'],
  empty: [],
  part,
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
    const accounts = [...terms.mailboxes].map((id) => ({ id }));
    const usable = publicAccountGroups({ accounts, accountGroups: merged });
    if (usable.length < merged.length || usable.length > MAX_GROUPS) throw new SharedSettingsConflict(false);
    return merged;
  },
  write(stored, incoming, { profile, isShared, isOther, released, localGroupIds }) {
    const previous = profile ? publicAccountGroups(profile) : (stored as AccountGroup[]);
    const known = new Map(previous.map((group) => [group.id, group]));
    const ids = new Set(incoming.map(idOf));
    // They hold mailboxes that the deciding side never saw in them.
    const isHeldBy = (mailbox: string) => isOther(mailbox) && !released?.has(mailbox);
    const held = previous.filter(
      ({ id, accountIds }) => !ids.has(id) && !localGroupIds.has(id) && accountIds.some(isHeldBy),
    );
    if (held.length > 0 && !profile) throw new SharedSettingsConflict(false);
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

const mergeGroups = listOf(unlessNew(fieldsOf<AccountGroup>({ accountIds: members })), idOf);

/** A group of this computer alone is shared from when it holds a shared mailbox, and so are the groups around it. */
export function sharedGroupIds(profile: ProfileDocument, { refs, localGroupIds }: Participants): Set<string> {
  return groupsWithAncestors(
    publicAccountGroups(profile),
    ({ id, accountIds }) => !localGroupIds.has(id) || accountIds.some((member) => refs.has(member)),
  );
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
