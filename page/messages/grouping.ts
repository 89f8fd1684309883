import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';

export type GroupingMode = 'list' | 'sender' | 'folder';

export type MessageGroup = {
  key: string;
  label: string;
  detail?: string;
  /** Set on the inbox of a list grouped by folder; it stands first. */
  inbox?: boolean;
  messages: MessageSummary[];
};

/** Groups in the order in which the list reaches them. `foldersOf` knows the folders of a message's account. */
export function buildMessageGroups(
  messages: readonly MessageSummary[],
  mode: GroupingMode,
  _foldersOf: (message: MessageSummary) => readonly MailFolder[],
): MessageGroup[] {
  const groups = new Map<string, MessageGroup>();
  for (const message of messages) {
    const key = mode === 'folder' ? message.folder : message.from.address;
    const group = groups.get(key) ?? { key, label: key, messages: [] };
    group.messages.push(message);
    groups.set(key, group);
  }
  return [...groups.values()];
}
