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
