import { createStore, type Store } from '../kit/store.ts';
import { initialWorkspaceState, type WorkspaceState } from './workspace-state.ts';
import { createViewDeriver, type WorkspaceView } from './workspace-view.ts';

/** The state of the screen and what follows from it. Every action reads both anew after each wait. */
export type WorkspaceCore = Store<WorkspaceState> & { view(): WorkspaceView };

export function createWorkspaceCore(): WorkspaceCore {
  const store = createStore(initialWorkspaceState());
  const derive = createViewDeriver();
  return { ...store, view: () => derive(store.get()) };
}
