import { errorMessage } from '../kit/error-message.ts';
import type { WorkspaceCore } from './workspace-core.ts';

export type Notices = ReturnType<typeof createNotices>;

export function createNotices(core: WorkspaceCore) {
  const showToast = (text: string) => core.set({ toast: text });
  /** The text of the list's error line; empty clears it. */
  const showError = (text: string) => core.set({ errorText: text });

  /** Waits for `work` and shows its failure in the error line. */
  async function reporting(work: Promise<unknown>): Promise<void> {
    try {
      await work;
    } catch (failure) {
      showError(errorMessage(failure));
    }
  }

  /** Lets the list and the folder list load again. */
  const raiseReload = () => core.set({ reload: core.get().reload + 1 });
  const reloadFolders = () => core.set({ folderReload: core.get().folderReload + 1 });

  return { showToast, showError, reporting, raiseReload, reloadFolders };
}
