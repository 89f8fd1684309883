import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { MailAction, MailActionResult } from '../../shared/mail/listing.ts';
import type { MessageRef, MessageSummary } from '../../shared/mail/message.ts';
import { applyDemoBatch } from '../demo/demo-mailbox.ts';
import { sameFolderPath } from '../folders/standard-folders.ts';
import { requireDesktopBridge } from '../kit/bridge.ts';
import { errorMessage } from '../kit/error-message.ts';
import { readerClosed, withoutPreview } from '../workspace/navigation.ts';
import type { Notices } from '../workspace/notices.ts';
import type { WorkspaceCore } from '../workspace/workspace-core.ts';
import type { OpenMessage } from '../workspace/workspace-state.ts';
import { runBatchMessages, toMutationSummary } from './batch-messages.ts';
import type { MessageFeed, UnreadChange } from './feed/message-feed.ts';
import { type FlagChanges, flagChangesOf } from './flag-changes.ts';
import { type BulkActionId, MESSAGE_ACTIONS } from './message-actions.ts';
import { messageKey, messageRef } from './message-keys.ts';
import { isCollecting } from './selection.ts';
import { shrinkSelection } from './selection-shrink.ts';

export type MessageOperations = ReturnType<typeof createMessageOperations>;
/** Account id to folder path, or a way to find out. */
export type Destinations = Record<string, string>;

const MOVES = {
  archive: { demoFolder: 'Archive', done: 'Письмо перемещено в архив' },
  trash: { demoFolder: 'Trash', done: 'Письмо перемещено в корзину' },
  restore: { demoFolder: 'INBOX', done: 'Письмо возвращено во входящие' },
} as const;

export function createMessageOperations(core: WorkspaceCore, feed: MessageFeed, notices: Notices) {
  const { get, set } = core;

  const reloadFolders = () => set({ folderReload: get().folderReload + 1 });
  const isInbox = (folder: string) => sameFolderPath(folder, 'INBOX');
  const changeDemo = (messages: OpenMessage[]) => set({ demoMessages: messages });

  function listed(message: MessageRef): MessageSummary | undefined {
    const key = messageKey(message);
    return core.view().messages.find((candidate) => messageKey(candidate) === key);
  }

  /** Opens a listed message, or one known only by its reference. Answers whether it is shown. */
  async function openMessage(
    target: MessageRef | MessageSummary,
    report: (text: string) => void = notices.showError,
  ): Promise<boolean> {
    const summary = listed(target) ?? ('subject' in target ? target : undefined);
    const revision = get().openRevision + 1;
    set({
      openRevision: revision,
      openMessage: summary,
      reading: get().demo ? 'complete' : 'loading',
      autoAdvance: undefined,
      imageOverride: undefined,
      dialogs: withoutPreview(get()),
    });
    if (get().demo) {
      if (summary) patchListedMessage(summary, { read: true });
      if (summary) set({ openMessage: { ...summary, read: true } });
      return summary !== undefined;
    }
    try {
      const known = summary && { listedRead: summary.read };
      const answer = await requireDesktopBridge().readMessage({ ...messageRef(target), ...known });
      if (get().openRevision !== revision) return false;
      set({
        openMessage: summary ? withListedFacts(answer, summary, core.view().starredView) : answer,
        reading: 'complete',
      });
      patchListedMessage(summary ?? answer, {
        read: answer.read,
        ...(answer.attachments.length > 0 && { hasAttachments: true }),
      });
      return true;
    } catch (failure) {
      if (get().openRevision !== revision) return false;
      set({ reading: 'summary' });
      report(errorMessage(failure));
      return false;
    }
  }

  /** Shows a confirmed change in the list, in every listed copy of the e-mail when they stand side by side. */
  function patchListedMessage(
    message: MessageSummary,
    changes: FlagChanges & { hasAttachments?: true },
  ): void {
    const key = messageKey(message);
    const copies = core.view().listMode === 'folder' && message.emailId !== undefined;
    const concerns = (candidate: MessageSummary) =>
      messageKey(candidate) === key ||
      (copies && candidate.accountId === message.accountId && candidate.emailId === message.emailId);
    const patch = (candidate: OpenMessage) =>
      concerns(candidate) && differs(candidate, changes) ? { ...candidate, ...changes } : candidate;
    if (get().demo) {
      changeDemo(get().demoMessages.map(patch));
      return;
    }
    const listedRows = core.view().messages.filter(concerns);
    const rows = listedRows.length > 0 ? listedRows : [message];
    const readChanged = changes.read !== undefined && rows.some(({ read }) => read !== changes.read);
    if (!rows.some((row) => differs(row, changes))) return;
    const unread: UnreadChange | undefined =
      readChanged && [message, ...rows].some(({ folder }) => isInbox(folder))
        ? { accountId: message.accountId, change: changes.read ? -1 : 1 }
        : undefined;
    feed.update((messages) => messages.map(patch), unread);
    if (readChanged && message.accountId === get().scope.accountId) reloadFolders();
  }

  async function setMessageFlags(message: MessageSummary, changes: FlagChanges): Promise<void> {
    try {
      if (!get().demo) {
        await requireDesktopBridge().updateMessage({
          ...messageRef(message),
          ...changes,
          summary: toMutationSummary(message),
        });
      }
      patchListedMessage(message, changes);
      const { openMessage: open } = get();
      if (open && messageKey(open) === messageKey(message)) set({ openMessage: { ...open, ...changes } });
    } catch (failure) {
      notices.showError(errorMessage(failure));
    }
  }

  async function moveOpenMessage(message: OpenMessage, kind: keyof typeof MOVES): Promise<void> {
    const { demoFolder, done } = MOVES[kind];
    const key = messageKey(message);
    const unfinished = get().reading !== 'complete';
    const revision = get().openRevision + 1;
    let undo: MailAction | undefined;
    set({ openRevision: revision, reading: unfinished ? 'summary' : 'complete' });
    if (get().demo) {
      changeDemo(
        get().demoMessages.map((candidate) =>
          messageKey(candidate) === key ? { ...candidate, folder: demoFolder } : candidate,
        ),
      );
    } else {
      try {
        const answer = await requireDesktopBridge().moveMessage({
          ...messageRef(message),
          summary: toMutationSummary(message),
          ...(kind === 'restore' ? { destination: 'INBOX' } : { action: kind }),
        });
        undo = answer.undo;
      } catch (failure) {
        notices.showError(errorMessage(failure));
        // The move ended the reading of the message. What the list knew of it must not pass for the letter.
        if (unfinished && get().openRevision === revision) void openMessage(message);
        return;
      }
      const toInbox = kind === 'restore';
      const change = message.read || isInbox(message.folder) === toInbox ? 0 : toInbox ? 1 : -1;
      feed.update(
        (messages) => messages.filter((candidate) => messageKey(candidate) !== key),
        change ? { accountId: message.accountId, change } : undefined,
      );
      if (message.accountId === get().scope.accountId) reloadFolders();
    }
    closeReaderOf(new Set([key]));
    set({ toast: done, undo: undo && { text: done, actions: [undo], demo: false } });
  }

  function closeReaderOf(keys: ReadonlySet<string>): boolean {
    const { openMessage: open } = get();
    if (!open || !keys.has(messageKey(open))) return false;
    set(readerClosed(get()));
    return true;
  }

  function runActions(actions: readonly MailAction[]): Promise<MailActionResult[]> {
    if (!get().demo) return runBatchMessages(actions);
    const { messages, results } = applyDemoBatch(get().demoMessages, actions);
    changeDemo(messages);
    return Promise.resolve(results);
  }

  /** Runs an action on many messages at once. What failed stays selected for another try. */
  async function runBulkAction(
    messages: readonly MessageSummary[],
    id: BulkActionId,
    destinations: Destinations | (() => Promise<Destinations>) = {},
  ): Promise<void> {
    if (messages.length === 0 || get().busy || isCollecting(get().selection)) return;
    set({ busy: true, errorText: '' });
    try {
      const paths = typeof destinations === 'function' ? await destinations() : destinations;
      const actions = messages.flatMap((message) => actionFor(message, id, paths));
      if (actions.length === 0) return;
      const results = await runActions(actions);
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
    const { demo } = get();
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
      if (!demo) {
        feed.update((listedNow) =>
          listedNow.filter((message) => !removed.has(messageKey(message))).map(changed),
        );
      }
      const { openMessage: open, retained, selection } = get();
      if (!closeReaderOf(removed) && open) set({ openMessage: changed(open) });
      if (retained) {
        const stay = retained.messages.filter((message) => !removed.has(messageKey(message)));
        set({ retained: { ...retained, messages: stay } });
      }
      if (selection) {
        const leaving = succeeded.size === actions.length ? removed : removed.union(succeeded);
        set({ selection: shrinkSelection(selection, messages, leaving, changed, core.view()) });
      }
      if (!demo) refreshList();
    }

    const undo = results.flatMap((result) => result.undo ?? []);
    const count = flags ? succeeded.size : moved.size;
    const text = `${MESSAGE_ACTIONS[id].done}: ${count} из ${actions.length}`;
    set({
      errorText: failureSummary(actions, results, core.view().accounts),
      undo: undo.length > 0 ? { text, actions: undo, demo } : undefined,
      toast: text,
    });
  }

  function refreshList(): void {
    feed.refresh();
    if (get().scope.accountId) reloadFolders();
  }

  async function undoLastBulkAction(): Promise<void> {
    const { undo, demo, busy } = get();
    if (!undo || undo.demo !== demo || busy) return;
    set({ busy: true, errorText: '' });
    try {
      const results = await runActions(undo.actions);
      const gone = new Set(
        undo.actions.filter((_, index) => results[index]?.moved || results[index]?.missing).map(messageKey),
      );
      const failed = undo.actions.filter((_, index) => results[index]?.error && !results[index]?.missing);
      const succeeded = results.filter(({ error }) => error === undefined).length;
      const text = `Возвращено писем: ${succeeded} из ${undo.actions.length}`;
      closeReaderOf(gone);
      const { selection } = get();
      if (selection)
        set({ selection: shrinkSelection(selection, undo.actions, gone, (message) => message, core.view()) });
      if (!demo) {
        feed.update((messages) => messages.filter((message) => !gone.has(messageKey(message))));
        refreshList();
      }
      set({
        undo: failed.length > 0 ? { text, actions: failed, demo } : undefined,
        toast: text,
        errorText: failureSummary(undo.actions, results, core.view().accounts),
      });
    } finally {
      set({ busy: false });
    }
  }

  return {
    openMessage,
    patchListedMessage,
    setMessageFlags,
    moveOpenMessage,
    runBulkAction,
    undoLastBulkAction,
  };
}

function differs(message: MessageSummary, changes: Partial<MessageSummary>): boolean {
  return (Object.keys(changes) as (keyof MessageSummary)[]).some(
    (field) => message[field] !== changes[field],
  );
}

/** The message as read, with what only its listing knows. */
function withListedFacts(answer: OpenMessage, summary: MessageSummary, starredView: boolean): OpenMessage {
  const { folderName, folderRole, threadCount, threadCountPartial } = summary;
  return {
    ...answer,
    ...(folderName !== undefined && { folderName }),
    ...(folderRole !== undefined && { folderRole }),
    ...(starredView && { starred: summary.starred }),
    ...(answer.threadCount === undefined && threadCount !== undefined && { threadCount }),
    ...(answer.threadCount === undefined && threadCountPartial !== undefined && { threadCountPartial }),
  };
}

function actionFor(message: MessageSummary, id: BulkActionId, destinations: Destinations): MailAction[] {
  const { sent } = MESSAGE_ACTIONS[id];
  const base = { ...messageRef(message), summary: toMutationSummary(message) };
  if (id !== 'move') return [{ ...base, ...sent }];
  const destination = destinations[message.accountId];
  if (!destination || sameFolderPath(destination, message.folder)) return [];
  return [{ ...base, action: 'move', destination }];
}

/** One line per account and reason, with the number of messages it concerns. */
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
