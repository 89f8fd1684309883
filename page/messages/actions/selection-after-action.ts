import type { MessageRef, MessageSummary } from '../../../shared/mail/message.ts';
import { messageKey } from '../../model/message-keys.ts';
import { type MessageSelection, selectionKey } from '../../model/selection.ts';
import type { WorkspaceView } from '../../workspace/workspace-view.ts';

/** The selection after an action, without the messages in `leaving`. */
export function shrinkSelection(
  selection: MessageSelection,
  acted: readonly MessageRef[],
  leaving: ReadonlySet<string>,
  changed: (message: MessageSummary) => MessageSummary,
  { spansFolders, search, starredView }: WorkspaceView,
): MessageSelection | undefined {
  const { sender } = selection;
  if (!sender?.messages) return withKeys(selection, selection.keys.difference(leaving));
  const gone = new Set(
    acted
      .filter((message) => leaving.has(messageKey(message)))
      .map((message) => selectionKey(message, spansFolders)),
  );
  const messages = new Map<string, MessageSummary>();
  for (const [key, before] of sender.messages) {
    const message = changed(before);
    const listed = !(search.unreadOnly && message.read) && !(starredView && !message.starred);
    if (!leaving.has(messageKey(message)) && listed) messages.set(key, message);
  }
  const keys = new Set([...selection.keys].filter((key) => messages.has(key) && !gone.has(key)));
  return withKeys({ ...selection, sender: { ...sender, messages } }, keys);
}

function withKeys(selection: MessageSelection, keys: ReadonlySet<string>): MessageSelection | undefined {
  return keys.size > 0 ? { ...selection, keys } : undefined;
}
