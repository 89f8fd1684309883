import type { MailFolder } from '../../shared/mail/folder.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { memoizeLast } from '../kit/state/memoize.ts';
import { type FolderFacts, foldersOf } from './known-folders.ts';
import { senderNameOf } from './sender-name.ts';
import { folderLabelOf, standardFolderOf } from './standard-folders.ts';

export type GroupingMode = 'list' | 'sender' | 'folder';

type GroupHead = {
  key: string;
  label: string;
  detail?: string;
  /** Set on the inbox group, which stands first. */
  inbox?: boolean;
};
export type MessageGroup = GroupHead & { messages: MessageSummary[] };

function senderGroupOf({ from }: MessageSummary): GroupHead {
  const address = from.address.trim().toLowerCase();
  const label = senderNameOf(from);
  if (!address) return { key: `name:${from.name.toLowerCase()}`, label };
  const isNamed = from.name !== '' && from.name.toLowerCase() !== address;
  return { key: `address:${address}`, label, ...(isNamed && { detail: from.address }) };
}

/** Folders of different accounts share a group when they have the same name. */
function folderGroupOf(message: MessageSummary, folders: readonly MailFolder[]): GroupHead {
  const standard = standardFolderOf(message, folders);
  if (!standard) {
    return { key: `path:${message.folderName ?? message.folder}`, label: folderLabelOf(message, folders) };
  }
  const { id, label } = standard;
  return { key: `role:${id}`, label, ...(id === 'INBOX' && { inbox: true }) };
}

export function groupOf(
  message: MessageSummary,
  mode: GroupingMode,
  folders: readonly MailFolder[],
): GroupHead | undefined {
  if (mode === 'list') return undefined;
  return mode === 'sender' ? senderGroupOf(message) : folderGroupOf(message, folders);
}

/** Groups the messages in list order. `foldersOf` returns the folders of a message's account. */
function buildMessageGroups(
  messages: readonly MessageSummary[],
  mode: GroupingMode,
  foldersOf: (message: MessageSummary) => readonly MailFolder[],
): MessageGroup[] {
  const groups = new Map<string, MessageGroup>();
  for (const message of messages) {
    const head = groupOf(message, mode, foldersOf(message));
    if (!head) continue;
    const group = groups.get(head.key);
    if (group) group.messages.push(message);
    else groups.set(head.key, { ...head, messages: [message] });
  }
  const inOrder = [...groups.values()];
  return [...inOrder.filter(({ inbox }) => inbox), ...inOrder.filter(({ inbox }) => !inbox)];
}

const groupsFor = memoizeLast(
  (
    messages: readonly MessageSummary[],
    mode: GroupingMode,
    folderList: FolderFacts['folderList'],
    scope: FolderFacts['scope'],
  ) => buildMessageGroups(messages, mode, (message) => foldersOf(message, { folderList, scope })),
);

export function shownGroups(
  { folderList, scope }: FolderFacts,
  { messages, listMode }: { messages: readonly MessageSummary[]; listMode: GroupingMode },
): MessageGroup[] {
  return groupsFor(messages, listMode, folderList, scope);
}
