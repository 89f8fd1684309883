import type { FlagChanges } from '../../../shared/mail/flag-changes.ts';
import type { MessageRef, MessageSummary } from '../../../shared/mail/message.ts';
import { errorMessage } from '../../kit/process/error-message.ts';
import { messageKey, messageRef } from '../../model/message-keys.ts';
import type { OpenMessage } from '../../model/open-message.ts';
import { closeReaderOf, dropHeldRows, withoutPreview } from '../../workspace/navigation.ts';
import type { WorkspaceBase } from '../../workspace/workspace-base.ts';
import type { MessageFeed } from '../feed/message-feed.ts';
import { toMutationSummary } from './batch-messages.ts';
import type { ShowChanges } from './letter-changes.ts';
import { shrinkSelection } from './selection-after-action.ts';

export type MessageOperations = ReturnType<typeof createMessageOperations>;

const MOVES = {
  archive: 'Письмо перемещено в архив',
  trash: 'Письмо перемещено в корзину',
  restore: 'Письмо возвращено во входящие',
} as const;

export function createMessageOperations(
  workspace: WorkspaceBase,
  feed: MessageFeed,
  showChanges: ShowChanges,
) {
  const { get, set, mail } = workspace;

  const listed = (target: MessageRef): MessageSummary | undefined =>
    workspace.view().messages.find((candidate) => messageKey(candidate) === messageKey(target));

  /** Opens a listed message, or one of which only the reference is known. Returns whether it is shown. */
  async function openMessage(
    target: MessageRef | MessageSummary,
    report: (text: string) => void = workspace.showError,
  ): Promise<boolean> {
    const summary = listed(target) ?? ('subject' in target ? target : undefined);
    const revision = get().openRevision + 1;
    set({
      openRevision: revision,
      openMessage: summary,
      reading: 'loading',
      autoAdvance: undefined,
      imageOverride: undefined,
      dialogs: withoutPreview(get()),
      errorText: '',
    });
    // If the user goes on to another letter before this one has loaded, only the next listing tells that it was read.
    feed.keep(new Set([messageKey(target)]));
    try {
      const answer = await mail.readMessage({
        ...messageRef(target),
        ...(summary && { listedRead: summary.read }),
      });
      if (get().openRevision !== revision) return false;
      const message = summary
        ? {
            ...withListedFacts(answer, summary, workspace.view().starredView),
            ...flagsChangedSince(summary, listed(summary) ?? get().openMessage),
          }
        : answer;
      set({ openMessage: message, reading: 'complete' });
      patchListedMessage(summary ?? answer, {
        read: message.read,
        ...(answer.attachments.length > 0 && { hasAttachments: true }),
        // Records a letter without preview and text, so that its row no longer says "open the letter to read it".
        ...(!summary?.preview && (answer.preview ? { preview: answer.preview } : { text: '' })),
      });
      return true;
    } catch (failure) {
      if (get().openRevision !== revision) return false;
      set({ reading: 'summary' });
      report(errorMessage(failure));
      return false;
    }
  }

  /** Shows a confirmed change in the list, and in every listed copy when the list is grouped by folder. */
  function patchListedMessage(
    message: MessageSummary,
    changes: FlagChanges & Partial<Pick<OpenMessage, 'hasAttachments' | 'preview' | 'text'>>,
  ): void {
    const key = messageKey(message);
    const copies = workspace.view().listMode === 'folder' && message.emailId !== undefined;
    const concerns = (candidate: MessageSummary) =>
      messageKey(candidate) === key ||
      (copies && candidate.accountId === message.accountId && candidate.emailId === message.emailId);
    const patch = (candidate: OpenMessage) =>
      concerns(candidate) && differs(candidate, changes) ? { ...candidate, ...changes } : candidate;
    const listedRows = workspace.view().messages.filter(concerns);
    const rows = listedRows.length > 0 ? listedRows : [message];
    const changed = rows.filter((row) => differs(row, changes));
    if (changed.length === 0) return;
    showChanges(
      (messages) => messages.map(patch),
      changed.map((from) => ({ from, to: { ...from, ...changes } })),
    );
  }

  async function setMessageFlags(message: MessageSummary, changes: FlagChanges): Promise<void> {
    try {
      await mail.updateMessage({
        ...messageRef(message),
        ...changes,
        summary: toMutationSummary(message),
      });
      patchListedMessage(message, changes);
      const { openMessage: open } = get();
      if (open && messageKey(open) === messageKey(message)) set({ openMessage: { ...open, ...changes } });
    } catch (failure) {
      workspace.showError(errorMessage(failure));
    }
  }

  async function moveOpenMessage(message: OpenMessage, kind: keyof typeof MOVES): Promise<void> {
    const unfinished = get().reading !== 'complete';
    const revision = get().openRevision + 1;
    set({ openRevision: revision, reading: unfinished ? 'summary' : 'complete', errorText: '' });
    try {
      const { destination } = await mail.moveMessage({
        ...messageRef(message),
        summary: toMutationSummary(message),
        ...(kind === 'restore' ? { destination: 'INBOX' } : { action: kind }),
      });
      takeOffList(message, destination);
    } catch (failure) {
      // The attempt to move the letter had stopped its loading, so it is opened again.
      if (unfinished && get().openRevision === revision) void openMessage(message);
      workspace.showError(errorMessage(failure));
      return;
    }
    leaveScreen(message);
    workspace.showToast(MOVES[kind]);
  }

  function takeOffList(message: MessageSummary, destination: string): void {
    const key = messageKey(message);
    showChanges(
      (messages) => messages.filter((candidate) => messageKey(candidate) !== key),
      [{ from: message, to: { ...message, folder: destination } }],
    );
    // In a list of several folders, the letter appears again at its new place.
    if (workspace.view().spansFolders) feed.refreshAccount(message.accountId);
  }

  /** Closes the reader and drops selections that refer to a moved message. */
  function leaveScreen(message: OpenMessage): void {
    const gone = new Set([messageKey(message)]);
    closeReaderOf(workspace, gone);
    dropHeldRows(workspace, gone);
    const { selection } = get();
    // A plain selection is updated together with the list.
    if (!selection?.sender?.messages) return;
    set({ selection: shrinkSelection(selection, [message], gone, (kept) => kept, workspace.view()) });
  }

  return {
    openMessage,
    setMessageFlags,
    moveOpenMessage,
  };
}

function differs(message: OpenMessage, changes: Partial<OpenMessage>): boolean {
  return (Object.keys(changes) as (keyof OpenMessage)[]).some((field) => message[field] !== changes[field]);
}

/** Flags that changed while the letter was loading. Its answer may be older. */
function flagsChangedSince(before: MessageSummary, shown: MessageSummary | undefined): FlagChanges {
  return {
    ...(shown && shown.read !== before.read && { read: shown.read }),
    ...(shown && shown.starred !== before.starred && { starred: shown.starred }),
  };
}

/** The loaded message with the members that only the list has. */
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
