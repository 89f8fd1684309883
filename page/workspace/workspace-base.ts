/*
 * Assembles the base in layers, because the factories take what earlier ones return: the core,
 * then the toasts, whose `reporting` the snapshot keeper needs, and last the navigation, which
 * receives all of it. On equal names the later spread wins.
 */
import { createDialogActions } from './dialog-actions.ts';
import { createNavigation } from './navigation.ts';
import { createSnapshotKeeper } from './snapshot-keeper.ts';
import { createToasts } from './toasts.ts';
import { createWorkspaceCore, type WorkspaceCore, type WorkspaceParts } from './workspace-core.ts';

/** The base on which every feature builds its actions. */
export type WorkspaceBase = ReturnType<typeof createWorkspaceBase>;

export function createWorkspaceBase(parts: WorkspaceParts) {
  const core: WorkspaceCore = createWorkspaceCore(parts);
  const telling = { ...core, ...createToasts(core) };
  const keeping = { ...telling, ...createDialogActions(core), ...createSnapshotKeeper(telling) };
  return { ...keeping, ...createNavigation(keeping) };
}
