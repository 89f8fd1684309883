import { errorMessage } from '../kit/process/error-message.ts';
import type { WorkspaceCore } from './workspace-core.ts';
import type { WorkspaceState } from './workspace-state.ts';

export type Toasts = ReturnType<typeof createToasts>;

export function createToasts({ set }: WorkspaceCore) {
  const showToast = (text: string) => set({ toast: text });
  /** The text of the list's error line; empty clears it. */
  const showError = (text: string) => set({ errorText: text });

  /** Waits for `work` and shows its failure in the error line. */
  async function reporting(work: Promise<unknown>): Promise<void> {
    try {
      await work;
    } catch (failure) {
      showError(errorMessage(failure));
    }
  }

  return { showToast, showError, reporting };
}

/** Whether the last action can be taken back as long as its toast stands. */
export function offersUndo({ toast, undo }: WorkspaceState): boolean {
  return undo !== undefined && undo.text === toast;
}
