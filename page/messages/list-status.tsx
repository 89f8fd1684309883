/*
 * Draws the status lines above the list from the workspace state. The list error takes one of two
 * forms: a button to the account settings when unopenedAccount finds that signing in is what's
 * needed, or else a button that closes the error or retries the feed. The other lines depend on
 * their own conditions and can show beside it.
 */
import type { ReactNode } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { needsSignIn } from '../accounts/connection-status.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import { errorLine } from '../model/list-texts.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import type { WorkspaceState } from '../workspace/workspace-state.ts';

/** The lines above the list that tell what went wrong, each with the one thing to do about it. */
export function ListStatus() {
  const { workspace, state, view } = useWorkspace();
  const { snapshot, feed, errorText } = state;
  const error = errorLine(state, view);
  // errorText rules out the settings button, because that button answers errors of the feed. The
  // line then gets the button that closes it.
  const unopened = errorText ? undefined : unopenedAccount(state);
  // Leaves out the addresses that the user has acknowledged. The button adds the shown ones to
  // knownReroutings: if a and b are rerouted and a is known, only b is named, and after a click
  // the line is gone.
  const rerouted = (snapshot.reroutedMailboxes ?? []).filter(
    (address) => !state.demo && !state.knownReroutings.includes(address),
  );
  // Fetches the state snapshot again, not the message list, because the shared draft error is part
  // of the snapshot.
  const refreshState = () => workspace.reporting(workspace.refreshStateSnapshot());
  return (
    <>
      {error && unopened && (
        <StatusLine
          alert
          action="Настроить"
          onAction={() => workspace.openModal('accountSettings', { accountId: unopened.id })}
        >
          {error}
        </StatusLine>
      )}
      {error && !unopened && (
        <StatusLine
          alert
          action={errorText ? 'Закрыть' : 'Повторить'}
          disabled={!errorText && (feed.loading || feed.refreshing || feed.loadingMore)}
          onAction={() => (errorText ? workspace.showError('') : workspace.messages.feed.retry())}
        >
          {error}
        </StatusLine>
      )}
      {!state.demo && snapshot.mailMutations.failed > 0 && (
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

/** The first of the mailboxes that failed, when trying again helps none of them. */
function unopenedAccount({ feed, snapshot }: WorkspaceState): PublicMailAccount | undefined {
  // An error whose account isn't in the snapshot becomes undefined here. The check below then
  // fails, and the line keeps its retry button.
  const failed = feed.errors.map(({ accountId }) => snapshot.accounts.find(({ id }) => id === accountId));
  // One mailbox that doesn't need a sign-in is enough to keep retrying on offer: if two failed and
  // only one needs it, the answer is undefined. Without any errors, every holds for the empty
  // list, but failed[0] is undefined too.
  return failed.every((account) => account && needsSignIn(account)) ? failed[0] : undefined;
}

type Props = {
  children: ReactNode;
  action: string;
  onAction: () => void;
  disabled?: boolean;
  alert?: boolean;
};

/**
 * Only lines with alert interrupt a screen reader; the others are announced when it pauses.
 */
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
