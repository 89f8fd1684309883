import { createStore, type Store } from '../kit/state/store.ts';
import type { DialogKey } from './dialog-requests.ts';
import type { MailService } from './mail-service.ts';
import { initialWorkspaceState, type WorkspaceState } from './workspace-state.ts';
import { createViewDeriver, type WorkspaceView } from './workspace-view.ts';

/** Parts that lie in folders above this one, so they are passed in. */
export type WorkspaceParts = {
  mail: MailService;
  /** Whether `dialogs.tsx` has this dialog. Buttons for missing dialogs are not shown. */
  hasModal(key: DialogKey): boolean;
};

/** The state of the screen and the view derived from it. An action reads both again after each `await`. */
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
    /** Reloads the message list and the folder list. */
    raiseReload: () => set({ reload: get().reload + 1 }),
    reloadFolders: () => set({ folderReload: get().folderReload + 1 }),
  };
}
