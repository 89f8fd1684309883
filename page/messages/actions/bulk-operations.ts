import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import { flagChangesOf } from '../../../shared/mail/flag-changes.ts';
import { samePath } from '../../../shared/mail/folder.ts';
import type { MailAction, MailActionResult } from '../../../shared/mail/listing.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import { messageKey, messageRef } from '../../model/message-keys.ts';
import type { OpenMessage } from '../../model/open-message.ts';
import { areMessagesBusy } from '../../model/selection.ts';
import { closeReaderOf, dropHeldRows } from '../../workspace/navigation.ts';
import type { WorkspaceBase } from '../../workspace/workspace-base.ts';
import type { MessageFeed } from '../feed/message-feed.ts';
import { runBatchMessages, toMutationSummary } from './batch-messages.ts';
import type { LetterChange, ShowChanges } from './letter-changes.ts';
import { type BulkActionId, MESSAGE_ACTIONS } from './message-actions.ts';
import { shrinkSelection } from './selection-after-action.ts';

export type BulkOperations = ReturnType<typeof createBulkOperations>;
export type Destinations = Record<string, string>;

export function createBulkOperations(workspace: WorkspaceBase, feed: MessageFeed, showChanges: ShowChanges) {
  const { get, set } = workspace;

  /** Runs an action on many messages. Those that failed stay selected, so that the user can try again. */
  async function runBulkAction(
    messages: readonly MessageSummary[],
    id: BulkActionId,
    destinations: Destinations | (() => Promise<Destinations>) = {},
  ): Promise<void> {
    if (messages.length === 0 || areMessagesBusy(get())) return;
    set({ busy: true, errorText: '' });
    try {
      const paths = typeof destinations === 'function' ? await destinations() : destinations;
      const actions = messages.flatMap((message) => actionFor(message, id, paths));
      if (actions.length === 0) return;
      const results = await runBatchMessages(workspace.mail, actions);
      showOutcome(id, messages, actions, results);
    } finally {
      set({ busy: false });
    }
  }

  function showOutcome(
    id: BulkActionId,
    messages: readonly MessageSummary[],
    actions: readonly MailAction[],
    results: readonly MailActionResult[],
  ): void {
    const keys = actions.map(messageKey);
    const keysWhere = (test: (result: MailActionResult) => unknown) =>
      new Set(keys.filter((_, index) => test(results[index] ?? { error: '' })));
    const succeeded = keysWhere(({ error }) => error === undefined);
    const moved = keysWhere((result) => result.moved);
    const removed = moved.union(keysWhere(({ missing }) => missing));
    const sent = MESSAGE_ACTIONS[id].sent.action;
    const flags = flagChangesOf(sent);

    if (succeeded.size + removed.size > 0) {
      const changed = (message: OpenMessage) =>
        flags && succeeded.has(messageKey(message)) ? { ...message, ...flags } : message;
      showChanges(
        (listedNow) => listedNow.filter((message) => !removed.has(messageKey(message))).map(changed),
        letterChanges(actions, results),
      );
      const { openMessage: open, selection } = get();
      if (!closeReaderOf(workspace, removed) && open) set({ openMessage: changed(open) });
      dropHeldRows(workspace, removed);
      if (selection) {
        const leaving = succeeded.size === actions.length ? removed : removed.union(succeeded);
        set({ selection: shrinkSelection(selection, messages, leaving, changed, workspace.view()) });
      }
      // In a list of several folders, the letters appear again at their new places.
      if (moved.size > 0 && workspace.view().spansFolders) refreshAccounts(actions);
    }

    const undo = results.flatMap((result) => result.undo ?? []);
    const count = flags ? succeeded.size : moved.size;
    const text = `${MESSAGE_ACTIONS[id].done}: ${count} из ${actions.length}`;
    set({
      errorText: failureSummary(actions, results, workspace.view().accounts),
      undo: undo.length > 0 ? { text, actions: undo } : undefined,
      toast: text,
    });
  }

  function refreshAccounts(actions: readonly MailAction[]): void {
    for (const id of new Set(actions.map(({ accountId }) => accountId))) feed.refreshAccount(id);
  }

  async function undoLastBulkAction(): Promise<void> {
    const { undo } = get();
    if (!undo || areMessagesBusy(get())) return;
    set({ busy: true, errorText: '' });
    try {
      const results = await runBatchMessages(workspace.mail, undo.actions);
      const letters = undo.actions;
      const gone = new Set(
        letters.filter((_, index) => results[index]?.moved || results[index]?.missing).map(messageKey),
      );
      const failed = undo.actions.filter((_, index) => results[index]?.error && !results[index]?.missing);
      const succeeded = results.filter(({ error }) => error === undefined).length;
      const text = `Возвращено писем: ${succeeded} из ${undo.actions.length}`;
      closeReaderOf(workspace, gone);
      const { selection } = get();
      if (selection)
        set({
          selection: shrinkSelection(selection, letters, gone, (message) => message, workspace.view()),
        });
      showChanges(
        (messages) => messages.filter((message) => !gone.has(messageKey(message))),
        letterChanges(undo.actions, results),
      );
      refreshAccounts(undo.actions);
      dropHeldRows(workspace, gone);
      set({
        undo: failed.length > 0 ? { text, actions: failed } : undefined,
        toast: text,
        errorText: failureSummary(undo.actions, results, workspace.view().accounts),
      });
    } finally {
      set({ busy: false });
    }
  }

  return { runBulkAction, undoLastBulkAction };
}

function actionFor(message: MessageSummary, id: BulkActionId, destinations: Destinations): MailAction[] {
  const { sent } = MESSAGE_ACTIONS[id];
  const base = { ...messageRef(message), summary: toMutationSummary(message) };
  if (id !== 'move') return [{ ...base, ...sent }];
  const destination = destinations[message.accountId];
  if (!destination || samePath(destination, message.folder)) return [];
  return [{ ...base, action: 'move', destination }];
}

function letterChanges(actions: readonly MailAction[], results: readonly MailActionResult[]): LetterChange[] {
  return actions.flatMap(({ accountId, folder, action, summary }, index): LetterChange[] => {
    const { error, missing, moved, undo } = results[index] ?? { error: '' };
    const from = { accountId, folder, read: summary?.read ?? true };
    if (missing || (moved && !undo)) return [{ from }];
    if (error !== undefined) return [];
    return [{ from, to: undo ? { ...from, folder: undo.folder } : { ...from, ...flagChangesOf(action) } }];
  });
}

function failureSummary(
  actions: readonly MailAction[],
  results: readonly MailActionResult[],
  accounts: readonly PublicMailAccount[],
): string {
  const counts = new Map<string, number>();
  for (const [index, { accountId }] of actions.entries()) {
    const error = results[index]?.error;
    if (error === undefined) continue;
    const email = accounts.find(({ id }) => id === accountId)?.email ?? 'Аккаунт';
    const reason = `${email}: ${error}`;
    counts.set(reason, (counts.get(reason) ?? 0) + 1);
  }
  return Array.from(counts, ([reason, count]) => `${reason} (${count})`).join('\n');
}
