/*
 * Draws the notices above the list from the workspace state and keeps nothing itself, so a notice
 * goes away when the state no longer holds its cause. The conditions are independent, and several
 * notices can show at once. Each button either clears its cause, tries again or opens a dialog,
 * and NoticeLine gives them all the same form.
 */
import type { ReactNode } from 'react';
import { offers, requireDesktopBridge } from '../kit/bridge.ts';
import { errorLine } from '../model/list-texts.ts';
import { useWorkspace } from '../workspace/workspace.ts';

/** The lines above the list that tell what went wrong, each with the one thing to do about it. */
export function ListNotices() {
  const { workspace, state, view } = useWorkspace();
  const { snapshot, feed, errorText } = state;
  // The button beside this text closes it while errorText is set and otherwise retries the feed.
  // Retrying is disabled while the feed is busy; closing stays possible.
  const error = errorLine(state, view);
  // The settings link belongs to a feed error, so it isn't offered while errorText is set. If
  // several accounts were refused, it leads to the first one.
  const refused = errorText ? undefined : feed.errors.find(({ signInRefused }) => signInRefused)?.accountId;
  const refreshState = () => workspace.reporting(workspace.refreshStateSnapshot());
  return (
    <>
      {error && (
        <NoticeLine
          alert
          action={errorText ? 'Закрыть' : 'Повторить'}
          disabled={!errorText && (feed.loading || feed.refreshing || feed.loadingMore)}
          onAction={() => (errorText ? workspace.showError('') : workspace.messages.feed.retry())}
        >
          {error}{' '}
          {refused && (
            <button
              type="button"
              className="link-button"
              onClick={() => workspace.openDialog('accountSettings', { accountId: refused })}
            >
              Настройки аккаунта
            </button>
          )}
        </NoticeLine>
      )}
      {!state.demo && snapshot.mailMutations.failed > 0 && offers('dismissMailMutationError') && (
        <NoticeLine
          alert
          action="Закрыть"
          onAction={() =>
            workspace.reporting(
              requireDesktopBridge().dismissMailMutationError().then(workspace.refreshStateSnapshot),
            )
          }
        >
          Не удалось синхронизировать изменения с почтой. {snapshot.mailMutations.error}
        </NoticeLine>
      )}
      {view.draftsView && snapshot.sharedDraftError && (
        <NoticeLine alert action="Повторить" onAction={refreshState}>
          {snapshot.sharedDraftError}
        </NoticeLine>
      )}
      {snapshot.workspaceConflict && workspace.hasDialog('workspaceConflict') && (
        <NoticeLine action="Выбрать настройки" onAction={() => workspace.openDialog('workspaceConflict', {})}>
          {snapshot.workspaceSyncError}
        </NoticeLine>
      )}
    </>
  );
}

type Props = {
  children: ReactNode;
  action: string;
  onAction: () => void;
  /**
   * Affects the action button only. A link among the children, such as the one to the account
   * settings, still works.
   */
  disabled?: boolean;
  alert?: boolean;
};

/**
 * The alert role makes screen readers announce the line at once, while status lets them finish
 * what they are reading.
 */
function NoticeLine({ children, action, onAction, disabled, alert = false }: Props) {
  return (
    <div className={alert ? 'notice-line notice-alert' : 'notice-line'} role={alert ? 'alert' : 'status'}>
      <span>{children}</span>
      <button type="button" className="link-button" disabled={disabled} onClick={onAction}>
        {action}
      </button>
    </div>
  );
}
