/*
 * Shows the text in `toast` as a notice that can be closed, with an undo button only while the
 * undo record carries that same text. Closing clears both, so the action can't be undone from here
 * afterwards.
 */
import { CircleCheck, X } from 'lucide-react';
import { IconButton } from '../kit/icon-button.tsx';
import { useWorkspace } from './workspace.ts';

export function Toast() {
  const { workspace, state } = useWorkspace();
  const { toast, undo, demo, busy } = state;
  // The status element stays mounted while empty, so that screen readers announce text put into it
  // later.
  return (
    <div role="status" className="toast-place">
      {toast && (
        <div className="toast">
          <CircleCheck />
          <span>{toast}</span>
          {undo?.text === toast && undo.demo === demo && (
            <button
              type="button"
              className="link-button"
              disabled={busy}
              onClick={workspace.undoLastBulkAction}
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
    </div>
  );
}
