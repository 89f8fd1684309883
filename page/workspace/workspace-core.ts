import { createStore, type Store } from '../kit/store.ts';
import type { DialogKey } from './dialog-requests.ts';
import type { MailService } from './mail-service.ts';
import { initialWorkspaceState, type WorkspaceState } from './workspace-state.ts';
import { createViewDeriver, type WorkspaceView } from './workspace-view.ts';

/** What the workspace is given, because it lies above it. */
export type WorkspaceParts = {
  mail: MailService;
  /** Whether the program has this dialog. What would open another one isn't offered. */
  hasModal(key: DialogKey): boolean;
};

/** The state of the screen and what follows from it. Every action reads both anew after each wait. */
export type WorkspaceCore = ReturnType<typeof createWorkspaceCore>;

export function createWorkspaceCore({ mail, hasModal }: WorkspaceParts) {
  const store: Store<WorkspaceState> = createStore(initialWorkspaceState());
  const derive = createViewDeriver();
  const { get, set } = store;
  return {
    ...store,
    view: (): WorkspaceView => derive(get()),
    mail,
    hasModal,
    /** Lets the list and the folder list load again. */
    raiseReload: () => set({ reload: get().reload + 1 }),
    reloadFolders: () => set({ folderReload: get().folderReload + 1 }),
  };
}
