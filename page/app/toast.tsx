/*
 * Shows the workspace's current notice in a portal, at the place usePlaceOverDialogs gives. The
 * status element stays mounted while the text is empty, because screen readers announce text put
 * into an existing live region more reliably than a region that arrives with its text.
 */
import { CircleCheck, X } from 'lucide-react';
import { createPortal } from 'react-dom';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { usePlaceOverDialogs } from '../kit/overlays/over-dialogs.ts';
import { areMessagesBusy } from '../model/selection.ts';
import { offersUndo } from '../workspace/toasts.ts';
import { useWorkspace } from '../workspace/workspace.ts';

/**
 * The close button clears the undo together with the text. Undo is disabled while areMessagesBusy
 * holds, so it can't start during another action.
 */
export function Toast() {
  const { workspace, state } = useWorkspace();
  const { toast } = state;
  return createPortal(
    <div role="status" className="toast-place">
      {toast && (
        // biome-ignore lint/a11y/noStaticElementInteractions: who writes a letter goes on writing after a press here
        <div className="toast" onMouseDown={(event) => event.preventDefault()}>
          <CircleCheck />
          <span>{toast}</span>
          {offersUndo(state) && (
            <button
              type="button"
              className="link-button"
              disabled={areMessagesBusy(state)}
              onClick={workspace.messages.undoLastBulkAction}
            >
              Отменить
            </button>
          )}
          <IconButton
            label="Закрыть уведомление"
            className="small"
            onClick={() => workspace.set({ toast: '', undo: undefined })}
          >
            <X />
          </IconButton>
        </div>
      )}
    </div>,
    usePlaceOverDialogs(),
  );
}
