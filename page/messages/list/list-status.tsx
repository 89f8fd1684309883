/*
 * Draws a line with a button for each current problem or piece of news about the mail. statusLines
 * collects the candidates in a fixed order from the error text, the list notices and the snapshot,
 * with noticeLine translating each notice. ListStatus then draws them, or repeats the lines drawn
 * before while the rows are held.
 */
import { useLayoutEffect, useRef } from 'react';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { useWorkspace, type Workspace } from '../../workspace/workspace.ts';
import { type ListNotice, listNotices } from './list-notices.ts';
import { useSteadyTop } from './steady-top.ts';

/**
 * `subject` is the React key, so it must be unique among the lines. Notices use their remedy, and
 * listNotices returns at most one for each.
 */
type StatusLine = {
  subject: string;
  text: string | undefined;
  isAlert?: boolean;
  action: string;
  disabled?: boolean;
  onAction: () => void;
};

/** Explains problems above the list, each with one button. */
export function ListStatus() {
  const { workspace, state, view } = useWorkspace();
  const lines = statusLines(workspace);
  const shown = useRef(lines);
  // A line that comes or goes moves the list, so it waits while the pointer is about to click a row.
  const steady = state.heldRows?.view === view.signature ? shown.current : lines;
  // Runs after every render. While the rows are held, `steady` is the stored array itself, so it
  // is written back unchanged and the lines stay frozen until the hold ends.
  useLayoutEffect(() => {
    shown.current = steady;
  });
  useSteadyTop(steady.map(({ text }) => text).join('\n'));
  return steady.map(({ subject, text, isAlert, action, disabled, onAction }) => (
    <div
      key={subject}
      className={isAlert ? 'status-line status-alert' : 'status-line'}
      role={isAlert ? 'alert' : 'status'}
    >
      <span>{text}</span>
      <button type="button" className="link-button" disabled={disabled} onClick={onAction}>
        {action}
      </button>
    </div>
  ));
}

function statusLines(workspace: Workspace): StatusLine[] {
  const { snapshot, errorText, knownReroutings } = workspace.get();
  const view = workspace.view();
  // If `a` is known and the snapshot has `a` and `b`, only `b` is named. The button adds `b` to
  // the known ones, and the line goes.
  const rerouted = (snapshot.reroutedMailboxes ?? []).filter((address) => !knownReroutings.includes(address));
  const refreshState = () => workspace.reporting(workspace.refreshStateSnapshot());
  const lines = [
    errorText && {
      subject: 'error',
      text: errorText,
      isAlert: true,
      action: 'Закрыть',
      // Closing the error also lets the list notices return, which are left out while it is shown.
      onAction: () => workspace.showError(''),
    },
    ...(errorText ? [] : listNotices(workspace.get(), view).map((notice) => noticeLine(workspace, notice))),
    snapshot.mailMutations.failed > 0 && {
      subject: 'changes',
      text: `Не удалось синхронизировать изменения с почтой. ${snapshot.mailMutations.error ?? ''}`,
      isAlert: true,
      action: 'Закрыть',
      // The snapshot is fetched only after the dismissal, because the line depends on the failure
      // count in it.
      onAction: () =>
        workspace.reporting(
          requireDesktopBridge().dismissMailMutationError().then(workspace.refreshStateSnapshot),
        ),
    },
    view.draftsView &&
      snapshot.sharedDraftError && {
        subject: 'drafts',
        text: snapshot.sharedDraftError,
        isAlert: true,
        action: 'Повторить',
        onAction: refreshState,
      },
    snapshot.workspaceConflict && {
      subject: 'settings',
      text: snapshot.workspaceSyncError,
      action: 'Выбрать настройки',
      onAction: () => workspace.openModal('workspaceConflict', {}),
    },
    rerouted.length > 0 && {
      subject: 'reroutings',
      text: `Теперь через Velmora Sync: ${rerouted.join(', ')}. Прежний вход сохранён и вернётся, если отключить ящик.`,
      action: 'Понятно',
      onAction: () => workspace.set({ knownReroutings: [...knownReroutings, ...rerouted] }),
    },
  ];
  // A condition that doesn't hold leaves a value that isn't an object. `null` would pass this
  // test, so no condition above may yield it.
  return lines.filter((line) => typeof line === 'object');
}

function noticeLine(workspace: Workspace, { text, remedy, accounts }: ListNotice): StatusLine {
  if (remedy === 'retry') {
    // Disabled during any kind of loading, so a retry can't be started on top of one that is
    // running.
    const { loading, refreshing, loadingMore } = workspace.get().feed;
    return {
      subject: remedy,
      text,
      isAlert: true,
      action: 'Повторить',
      disabled: loading || refreshing || loadingMore,
      onAction: () => workspace.messages.retryMail(),
    };
  }
  const [account, ...others] = accounts;
  // Exactly one mailbox waiting for its sign-in opens its own settings. Two or more, or the `sync`
  // remedy, open the general settings with the remedy as argument.
  const isOne = remedy === 'accounts' && account && others.length === 0;
  return {
    subject: remedy,
    text,
    action: 'Настроить',
    onAction: () =>
      isOne
        ? workspace.openModal('accountSettings', { accountId: account.id })
        : workspace.openSettings(remedy),
  };
}
