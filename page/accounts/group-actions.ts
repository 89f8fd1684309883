import type { SaveAccountGroupInput } from '../../shared/accounts/operations.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import type { WorkspaceBase } from '../workspace/workspace-base.ts';

export function createGroupActions(workspace: WorkspaceBase) {
  const { openMailScope, patchSnapshot } = workspace;

  /** A failure goes back to the dialog. */
  async function saveGroup(input: SaveAccountGroupInput): Promise<void> {
    const group = await requireDesktopBridge().saveAccountGroup(input);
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
