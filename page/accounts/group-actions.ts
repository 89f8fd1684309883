import type { SaveAccountGroupInput } from '../../shared/accounts/operations.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import type { Navigation } from '../workspace/navigation.ts';
import type { SnapshotKeeper } from '../workspace/snapshot-keeper.ts';
import type { Notices } from '../workspace/toasts.ts';
import type { WorkspaceCore } from '../workspace/workspace-core.ts';

export function createGroupActions(
  core: WorkspaceCore,
  notices: Notices,
  { openMailScope }: Navigation,
  { patchSnapshot }: SnapshotKeeper,
) {
  /** A failure goes back to the dialog. */
  async function saveGroup(input: SaveAccountGroupInput): Promise<void> {
    const group = await requireDesktopBridge().saveAccountGroup(input);
    const { accountGroups } = core.get().snapshot;
    const known = accountGroups.some(({ id }) => id === group.id);
    patchSnapshot({
      accountGroups: known
        ? accountGroups.map((other) => (other.id === group.id ? group : other))
        : [...accountGroups, group],
    });
    if (!input.id) openMailScope({ groupId: group.id });
    notices.showToast(input.id ? 'Группа сохранена' : 'Группа создана');
  }

  return { saveGroup };
}
