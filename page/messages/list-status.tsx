import type { ReactNode } from 'react';
import { offers, requireDesktopBridge } from '../kit/bridge.ts';
import { errorLine } from '../model/list-texts.ts';
import { useWorkspace } from '../workspace/workspace.ts';

/** The lines above the list that tell what went wrong, each with the one thing to do about it. */
export function ListStatus() {
  const { workspace, state, view } = useWorkspace();
  const { snapshot, feed, errorText } = state;
  const error = errorLine(state, view);
  const refreshState = () => workspace.reporting(workspace.refreshStateSnapshot());
  return (
    <>
      {error && (
        <StatusLine
          alert
          action={errorText ? 'Закрыть' : 'Повторить'}
          disabled={!errorText && (feed.loading || feed.refreshing || feed.loadingMore)}
          onAction={() => (errorText ? workspace.showError('') : workspace.messages.feed.retry())}
        >
          {error}
        </StatusLine>
      )}
      {!state.demo && snapshot.mailMutations.failed > 0 && offers('dismissMailMutationError') && (
        <StatusLine
          alert
          action="Закрыть"
          onAction={() =>
            workspace.reporting(
              requireDesktopBridge().dismissMailMutationError().then(workspace.refreshStateSnapshot),
            )
          }
        >
          Не удалось синхронизировать изменения с почтой. {snapshot.mailMutations.error}
        </StatusLine>
      )}
      {view.draftsView && snapshot.sharedDraftError && (
        <StatusLine alert action="Повторить" onAction={refreshState}>
          {snapshot.sharedDraftError}
        </StatusLine>
      )}
      {snapshot.workspaceConflict && offers('resolveWorkspaceConflict') && (
        <StatusLine action="Выбрать настройки" onAction={() => workspace.openDialog('workspaceConflict', {})}>
          {snapshot.workspaceSyncError}
        </StatusLine>
      )}
    </>
  );
}

type Props = {
  children: ReactNode;
  action: string;
  onAction: () => void;
  disabled?: boolean;
  alert?: boolean;
};

function StatusLine({ children, action, onAction, disabled, alert = false }: Props) {
  return (
    <div className={alert ? 'status-line status-alert' : 'status-line'} role={alert ? 'alert' : 'status'}>
      <span>{children}</span>
      <button type="button" className="link-button" disabled={disabled} onClick={onAction}>
        {action}
      </button>
    </div>
  );
}
