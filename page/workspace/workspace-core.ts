import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { createStore, type Store } from '../kit/store.ts';
import type { DialogKey } from './dialog-requests.ts';
import { initialWorkspaceState, type OpenMessage, type WorkspaceState } from './workspace-state.ts';
import { createViewDeriver, type WorkspaceView } from './workspace-view.ts';

type DemoMailbox = { accounts: PublicMailAccount[]; messages: OpenMessage[] };

/** What the workspace is given, because it lies above it. */
export type WorkspaceParts = {
  demo: DemoMailbox;
  /** Whether the program has this dialog. What would open another one isn't offered. */
  hasModal(key: DialogKey): boolean;
};

/** The state of the screen and what follows from it. Every action reads both anew after each wait. */
export type WorkspaceCore = ReturnType<typeof createWorkspaceCore>;

export function createWorkspaceCore({ demo, hasModal }: WorkspaceParts) {
  const store: Store<WorkspaceState> = createStore(initialWorkspaceState(demo.messages));
  const derive = createViewDeriver(demo.accounts);
  const { get, set } = store;
  return {
    ...store,
    view: (): WorkspaceView => derive(get()),
    hasModal,
    /** Lets the list and the folder list load again. */
    raiseReload: () => set({ reload: get().reload + 1 }),
    reloadFolders: () => set({ folderReload: get().folderReload + 1 }),
  };
}
