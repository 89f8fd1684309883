import { type DialogKey, type DialogRequests, isFullDialog, type OpenDialog } from './dialog-requests.ts';
import type { WorkspaceCore } from './workspace-core.ts';

export type DialogActions = ReturnType<typeof createDialogActions>;

export function createDialogActions(core: WorkspaceCore) {
  let lastId = 0;

  /** Opens a dialog and returns its id. A full dialog replaces the one before it; side dialogs may stay open. */
  function openModal<Key extends DialogKey>(key: Key, request: DialogRequests[Key]): number {
    lastId += 1;
    const replaces = isFullDialog(key);
    const staying = core
      .get()
      .dialogs.filter(
        (open) => open.key !== key && !(replaces && (isFullDialog(open.key) || isPreview(open))),
      );
    core.set({ dialogs: [...staying, { id: lastId, key, request } as OpenDialog], foldersPaneOpen: false });
    return lastId;
  }

  /** Closes the dialog with this id. A dialog that was opened later stays open with everything typed in it. */
  function closeModal(id: number): void {
    const { dialogs } = core.get();
    if (dialogs.some((open) => open.id === id)) {
      core.set({ dialogs: dialogs.filter((open) => open.id !== id) });
    }
  }

  return { openModal, closeModal };
}

function isPreview(dialog: OpenDialog): boolean {
  return dialog.key === 'attachmentPreview';
}
