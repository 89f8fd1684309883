import type { ReactNode } from 'react';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { useWorkspace } from '../../workspace/workspace.ts';
import { type ListNotice, listNotices } from './list-notices.ts';

/** Explains problems above the list, each with one button. */
export function ListStatus() {
  const { workspace, state, view } = useWorkspace();
  const { snapshot, feed, errorText } = state;
  const notices = errorText ? [] : listNotices(state, view);
  const rerouted = (snapshot.reroutedMailboxes ?? []).filter(
    (address) => !state.knownReroutings.includes(address),
  );
  function openRemedy(remedy: 'sync' | 'accounts', [account, ...others]: ListNotice['accounts']) {
    const isOne = remedy === 'accounts' && account && others.length === 0;
    if (isOne) workspace.openModal('accountSettings', { accountId: account.id });
    else workspace.openSettings(remedy);
  }
  const refreshState = () => workspace.reporting(workspace.refreshStateSnapshot());
  return (
    <>
      {errorText && (
        <StatusLine alert action="Закрыть" onAction={() => workspace.showError('')}>
          {errorText}
        </StatusLine>
      )}
      {notices.map(({ text, remedy, accounts }) =>
        remedy === 'retry' ? (
          <StatusLine
            key={remedy}
            alert
            action="Повторить"
            disabled={feed.loading || feed.refreshing || feed.loadingMore}
            onAction={() => workspace.messages.retryMail()}
          >
            {text}
          </StatusLine>
        ) : (
          <StatusLine key={remedy} action="Настроить" onAction={() => openRemedy(remedy, accounts)}>
            {text}
          </StatusLine>
        ),
      )}
      {snapshot.mailMutations.failed > 0 && (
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
      {snapshot.workspaceConflict && (
        <StatusLine action="Выбрать настройки" onAction={() => workspace.openModal('workspaceConflict', {})}>
          {snapshot.workspaceSyncError}
        </StatusLine>
      )}
      {rerouted.length > 0 && (
        <StatusLine
          action="Понятно"
          onAction={() => workspace.set({ knownReroutings: [...state.knownReroutings, ...rerouted] })}
        >
          Теперь через Velmora Sync: {rerouted.join(', ')}. Прежний вход сохранён и вернётся, если отключить
          ящик.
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
