import { createContext, useContext, useSyncExternalStore } from 'react';
import type { WorkspaceBase } from './workspace-base.ts';

/** The screen without its looks. Each feature declares here, under its name, what it can do. */
export interface Workspace extends WorkspaceBase {}

export const WorkspaceContext = createContext<Workspace | undefined>(undefined);

function useWorkspaceContext(): Workspace {
  const workspace = useContext(WorkspaceContext);
  if (!workspace) throw new Error('There is no workspace around this component.');
  return workspace;
}

/** The workspace with its present state and view. */
export function useWorkspace() {
  const workspace = useWorkspaceContext();
  const state = useSyncExternalStore(workspace.subscribe, workspace.get);
  return { workspace, state, view: workspace.view() };
}

/** One value of the workspace, for what holds much else and must not be drawn anew at every change. */
export function useWorkspaceValue<Value>(select: (workspace: Workspace) => Value): Value {
  const workspace = useWorkspaceContext();
  return useSyncExternalStore(workspace.subscribe, () => select(workspace));
}
