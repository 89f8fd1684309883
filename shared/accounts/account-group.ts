import { isRecord, unlessRefused } from '../records.ts';
import { isLine, isLowerCaseUuid } from '../text.ts';
import { UserError } from '../user-error.ts';
import { type Badge, normalizeBadge } from './badge.ts';

/** A named group of accounts; groups nest through `parentId`. */
export type AccountGroup = Badge & {
  id: string;
  name: string;
  parentId: string | null;
  accountIds: string[];
};

/** The part of a profile that reading groups needs. */
type GroupedProfile<Account extends { id: string }> = {
  accounts: readonly Account[];
  accountGroups?: unknown;
};

const NAME_MAX_LENGTH = 80;

export function accountGroupId(value: unknown): string {
  if (!isLowerCaseUuid(value)) {
    throw new UserError('Некорректный идентификатор группы аккаунтов.');
  }
  return value;
}

/** Returns the checked fields of a group, without its id and badge. */
export function accountGroupFields(input: unknown): Pick<AccountGroup, 'name' | 'parentId' | 'accountIds'> {
  if (!isRecord(input)) throw new UserError('Некорректная группа аккаунтов.');
  const { name, parentId, accountIds } = input;
  if (!isLine(name, NAME_MAX_LENGTH) || name.trim() === '') {
    throw new UserError('Введите название группы длиной от 1 до 80 символов.');
  }
  const parent = parentId === null ? null : accountGroupId(parentId);
  if (!Array.isArray(accountIds) || !accountIds.every((id) => typeof id === 'string')) {
    throw new UserError('Некорректный список аккаунтов группы.');
  }
  return { name: name.trim(), parentId: parent, accountIds: [...new Set(accountIds)] };
}

/** Returns every group below `rootId`, or below the top level for null, breadth first. */
export function groupDescendants(groups: readonly AccountGroup[], rootId: string | null): AccountGroup[] {
  const children = Map.groupBy(groups, (group) => group.parentId);
  const found = [...(children.get(rootId) ?? [])];
  for (const group of found) found.push(...(children.get(group.id) ?? []));
  return found;
}

/** Returns the valid groups of a stored profile, each in a valid place, so that the profile always opens. */
export function publicAccountGroups(profile: GroupedProfile<{ id: string }>): AccountGroup[] {
  return withValidParents(storedAccountGroups(profile));
}

/** Moves a group to the top level if its parent is missing, or if two computers have put it inside itself. */
export function withValidParents(
  groups: readonly AccountGroup[],
  isElsewhere: (id: string) => boolean = () => false,
): AccountGroup[] {
  const parents = new Map(groups.map(({ id, parentId }) => [id, parentId]));
  return groups.map((group) => {
    const { id, parentId } = group;
    const around = new Set<string>();
    for (let next = parentId; next && !around.has(next); next = parents.get(next) ?? null) around.add(next);
    const isSound = parentId === null || parents.has(parentId) || isElsewhere(parentId);
    if (isSound && !around.has(id)) return group;
    parents.set(id, null);
    return { ...group, parentId: null };
  });
}

/** Returns the valid groups with their stored parents. */
export function storedAccountGroups(profile: GroupedProfile<{ id: string }>): AccountGroup[] {
  if (!Array.isArray(profile.accountGroups)) return [];
  const accountIds = new Set(profile.accounts.map((account) => account.id));
  const groups = new Map<string, AccountGroup>();
  for (const stored of profile.accountGroups) {
    const group = readAccountGroup(stored);
    if (!group || groups.has(group.id)) continue;
    groups.set(group.id, { ...group, accountIds: group.accountIds.filter((id) => accountIds.has(id)) });
  }
  return [...groups.values()];
}

/** Returns the accounts of a group and of all its subgroups, in the profile's order. */
export function accountsInGroup<Account extends { id: string }>(
  profile: GroupedProfile<Account>,
  groupId: unknown,
): Account[] {
  const id = accountGroupId(groupId);
  const groups = publicAccountGroups(profile);
  const group = groups.find((candidate) => candidate.id === id);
  if (!group) throw new UserError('Группа аккаунтов не найдена.');
  const accountIds = new Set([group, ...groupDescendants(groups, id)].flatMap((member) => member.accountIds));
  return profile.accounts.filter((account) => accountIds.has(account.id));
}

function readAccountGroup(stored: unknown): AccountGroup | undefined {
  if (!isRecord(stored)) return undefined;
  return unlessRefused(() => ({
    id: accountGroupId(stored.id),
    ...accountGroupFields(stored),
    ...normalizeBadge(stored),
  }));
}
