/*
 * A dialog that lists the settings in conflict and sends the chosen side to the bridge. Both
 * choices go through the same function and the same single action, so one answer at a time is
 * pending and its error appears in the dialog. The list itself comes from the workspace snapshot.
 */
import { Globe, Monitor } from 'lucide-react';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { useWorkspace } from '../workspace/workspace.ts';

/** Asks which version to keep when settings were changed differently here and in the browser. */
export default function SettingsConflictDialog({ workspace, onClose }: DialogProps<'workspaceConflict'>) {
  const { busy, failure, run } = useSingleAction();
  // The labels may be absent; the dialog then shows the question without a list, and both choices
  // still work.
  const { workspaceConflictSettings: settings = [] } = useWorkspace().state.snapshot;

  // The browser button passes 'browser' and the application button 'windows'. The dialog closes
  // last, after the bridge accepted the choice and the snapshot was read again. If either call
  // fails, it stays open with the error, and the user can choose again.
  const keep = (side: 'browser' | 'windows') =>
    run(async () => {
      await requireDesktopBridge().resolveWorkspaceConflict(side);
      await workspace.refreshStateSnapshot();
      workspace.showToast('Настройки почты синхронизированы');
      onClose();
    });

  return (
    <Modal title="Синхронизация настроек почты" busy={busy} onClose={onClose}>
      <p>
        Выберите, какие настройки применить там, где варианты различаются. Остальные изменения объединятся.
      </p>
      {settings.length > 0 && (
        <ul className="sync-words">
          {settings.map((label) => (
            <li key={label}>{label}</li>
          ))}
        </ul>
      )}
      {failure && <InlineError>{failure}</InlineError>}
      <div className="modal-actions">
        <div className="start">
          <button type="button" className="button" disabled={busy} onClick={onClose}>
            Отмена
          </button>
        </div>
        <button type="button" className="button" disabled={busy} onClick={() => keep('browser')}>
          <Globe />
          Из браузера
        </button>
        <button type="button" className="button" disabled={busy} onClick={() => keep('windows')}>
          <Monitor />
          Из приложения
        </button>
      </div>
    </Modal>
  );
}
