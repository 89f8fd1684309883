import { createContext, useContext, useSyncExternalStore } from 'react';
import type { WorkspaceBase } from './workspace-base.ts';

/** The state and actions of the screen. Each feature adds its actions here, under its name. */
export interface Workspace extends WorkspaceBase {}

export const WorkspaceContext = createContext<Workspace | undefined>(undefined);

function useWorkspaceContext(): Workspace {
  const workspace = useContext(WorkspaceContext);
  if (!workspace) throw new Error('There is no workspace around this component.');
  return workspace;
}

export function useWorkspace() {
  const workspace = useWorkspaceContext();
  const state = useSyncExternalStore(workspace.subscribe, workspace.get);
  return { workspace, state, view: workspace.view() };
}

/** Subscribes to one value, for components that are expensive to redraw at every change. */
export function useWorkspaceValue<Value>(select: (workspace: Workspace) => Value): Value {
  const workspace = useWorkspaceContext();
  return useSyncExternalStore(workspace.subscribe, () => select(workspace));
}
