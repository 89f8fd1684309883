/*
 * Saves account groups through the bridge and mirrors the result in the page's snapshot. An edit
 * of an existing group is first merged with the latest state, so that changes from elsewhere
 * survive. The group that the bridge returns, not the input, then replaces the old one or joins
 * the list.
 */
import type { AccountGroup } from '../../shared/accounts/account-group.ts';
import type { SaveAccountGroupInput } from '../../shared/accounts/operations.ts';
import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import type { WorkspaceBase } from '../workspace/workspace-base.ts';

/**
 * Adds the actions to the shared `Workspace` type. This declares the type only and creates nothing
 * at run time.
 */
declare module '../workspace/workspace.ts' {
  interface Workspace {
    accounts: ReturnType<typeof createGroupActions>;
  }
}

export function createGroupActions(workspace: WorkspaceBase) {
  const { openMailScope, patchSnapshot } = workspace;

  /** `base` is the group when editing began. Rejects on failure, so that the dialog can show the error. */
  async function saveGroup(input: SaveAccountGroupInput, base?: AccountGroup): Promise<void> {
    const bridge = requireDesktopBridge();
    const changed = base ? onlyChanges(input, base, await bridge.getState()) : input;
    const group = await bridge.saveAccountGroup(changed);
    // Read after the save, because the snapshot may have changed while the calls were running.
    const { accountGroups } = workspace.get().snapshot;
    const known = accountGroups.some(({ id }) => id === group.id);
    patchSnapshot({
      accountGroups: known
        ? accountGroups.map((other) => (other.id === group.id ? group : other))
        : [...accountGroups, group],
    });
    if (!input.id) openMailScope({ groupId: group.id });
    workspace.showToast(input.id ? 'Группа сохранена' : 'Группа создана');
  }

  return { saveGroup };
}

/** Sends only members that the dialog changed, because another device may have changed the others meanwhile. */
function onlyChanges(
  edited: SaveAccountGroupInput,
  base: AccountGroup,
  { accountGroups, accounts }: StateSnapshot,
): SaveAccountGroupInput {
  const latest = accountGroups.find(({ id }) => id === base.id);
  // The group no longer exists in the latest state, so there is nothing to merge with and the edit
  // goes out whole.
  if (!latest) return edited;
  const { emoji = '', color = '' } = base;
  const before = new Set(base.accountIds);
  const after = new Set(edited.accountIds);
  // With a and b at the start, a and c after editing, and a, b and d stored by now, the removed b
  // is taken out, leaving a and d. Adding the new c gives a, c and d.
  const kept = new Set(latest.accountIds).difference(before.difference(after));
  const members = kept.union(after.difference(before));
  // Filtering the account list puts the members in its order and drops ids that have no account
  // any more.
  return {
    id: base.id,
    name: edited.name === base.name ? latest.name : edited.name,
    parentId: edited.parentId === base.parentId ? latest.parentId : edited.parentId,
    accountIds: accounts.map(({ id }) => id).filter((id) => members.has(id)),
    ...(edited.emoji !== undefined && edited.emoji !== emoji && { emoji: edited.emoji }),
    ...(edited.color !== undefined && edited.color !== color && { color: edited.color }),
  };
}
