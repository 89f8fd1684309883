import type { AccountGroup } from '../../shared/accounts/account-group.ts';

/** The accounts of a group and of every group below it. */
export function collectGroupAccountIds(groups: readonly AccountGroup[], groupId: string): Set<string> {
  const accountIds = new Set<string>();
  const visited = new Set<string>();
  const waiting = [groupId];
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    if (visited.has(id)) continue;
    visited.add(id);
    for (const group of groups) {
      if (group.id === id) for (const accountId of group.accountIds) accountIds.add(accountId);
      if (group.parentId === id) waiting.push(group.id);
    }
  }
  return accountIds;
}

type GroupsById = ReadonlyMap<string, AccountGroup>;

/** The groups from the top level down to this one. A broken or circular chain ends at the break. */
export function groupChain(groupId: string | null | undefined, groups: GroupsById): AccountGroup[] {
  const chain = new Set<AccountGroup>();
  let group = groupId ? groups.get(groupId) : undefined;
  while (group && !chain.has(group)) {
    chain.add(group);
    group = group.parentId ? groups.get(group.parentId) : undefined;
  }
  return [...chain].reverse();
}

export const groupPath = (chain: readonly AccountGroup[]) => chain.map(({ name }) => name).join(' → ');
