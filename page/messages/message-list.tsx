import { memo, useDeferredValue, useEffect, useMemo, useRef, useState } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { colorAt } from '../accounts/account-colors.ts';
import { foldersOf } from '../folders/known-folders.ts';
import { folderLabelOf } from '../folders/standard-folders.ts';
import { formatListDate } from '../kit/format.ts';
import { useWorkspace, type Workspace } from '../workspace/workspace.ts';
import type { FolderList, OpenMessage } from '../workspace/workspace-state.ts';
import { messageKey } from './message-keys.ts';
import { MessageRow } from './message-row.tsx';
import { isCollecting, type MessageSelection, selectionKey } from './selection.ts';

const BLOCK_SIZE = 40;

/** The rows of a list, in blocks: a key press in a list of thousands redraws only the blocks it concerns. */
export function MessageList({ messages }: { messages: readonly OpenMessage[] }) {
  const { workspace, state, view } = useWorkspace();
  const { openMessage, selection } = state;
  const openKey = openMessage && messageKey(openMessage);
  const current = selection?.view === view.signature ? selection : undefined;
  const blocks = useMemo(() => inBlocks(messages), [messages]);
  return blocks.map((block, index) => (
    <MessageBlock
      // biome-ignore lint/suspicious/noArrayIndexKey: a block is its place in the list
      key={index}
      workspace={workspace}
      messages={block}
      marks={marksOf(block, openKey, current, view.allFolders)}
      compact={state.appearance.messageListView === 'compact'}
      busy={state.busy || isCollecting(current)}
      highlight={view.highlightQuery}
      sender={view.search.options.from ?? ''}
      signature={view.signature}
      accounts={view.accounts}
      folderList={state.folderList}
    />
  ));
}

function inBlocks(messages: readonly OpenMessage[]): OpenMessage[][] {
  const count = Math.ceil(messages.length / BLOCK_SIZE);
  return Array.from({ length: count }, (_, index) =>
    messages.slice(index * BLOCK_SIZE, (index + 1) * BLOCK_SIZE),
  );
}

function marksOf(
  messages: readonly OpenMessage[],
  openKey: string | undefined,
  selection: MessageSelection | undefined,
  allFolders: boolean,
): string {
  if (!selection?.sender && !selection?.keys.size && openKey === undefined) return '';
  const marks = messages.map((message) => {
    const key = messageKey(message);
    const entry = selection?.sender ? selectionKey(message, allFolders) : key;
    const isForeign = selection?.sender && !selection.sender.messages?.has(entry);
    return (key === openKey ? 'o' : '') + (selection?.keys.has(entry) ? 'c' : '') + (isForeign ? 'f' : '');
  });
  return marks.some(Boolean) ? marks.join() : '';
}

type RowFacts = {
  workspace: Workspace;
  compact: boolean;
  busy: boolean;
  highlight: string;
  sender: string;
  /** Rows tell their account and, where the list spans folders, their folder. */
  accounts: readonly PublicMailAccount[];
  folderList: FolderList | undefined;
  signature: string;
};
type BlockProps = RowFacts & {
  messages: readonly OpenMessage[];
  /** Per message: "o" when it is open, "c" when it is checked, "f" when it is by another than the selected sender. */
  marks: string;
};

/** What is in sight is redrawn at once. The rest follows when there is time, or when it comes into sight. */
const MessageBlock = memo(function MessageBlock(props: BlockProps) {
  const later = useDeferredValue(props);
  const [skipped, setSkipped] = useState(false);
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = place.current;
    const onChange = (event: Event) => {
      if (event.target === element) setSkipped((event as ContentVisibilityAutoStateChangeEvent).skipped);
    };
    element?.addEventListener('contentvisibilityautostatechange', onChange);
    return () => element?.removeEventListener('contentvisibilityautostatechange', onChange);
  }, []);
  return (
    <div ref={place} className="message-block">
      <BlockRows {...(skipped ? later : props)} />
    </div>
  );
}, sameBlock);

const BlockRows = memo(function BlockRows({ messages, marks, ...facts }: BlockProps) {
  const markOf = marks.split(',');
  return messages.map((message, index) => (
    <ListedMessage key={messageKey(message)} message={message} mark={markOf[index] ?? ''} {...facts} />
  ));
});

function sameBlock(before: BlockProps, after: BlockProps): boolean {
  const { messages, ...rest } = before;
  const others = Object.keys(rest) as (keyof typeof rest)[];
  return (
    others.every((name) => before[name] === after[name]) &&
    messages.length === after.messages.length &&
    messages.every((message, index) => message === after.messages[index])
  );
}

const ListedMessage = memo(function ListedMessage(
  props: Omit<RowFacts, 'signature'> & { message: OpenMessage; mark: string },
) {
  const { workspace, message, mark, accounts } = props;
  const { allFolders, listMode } = workspace.view();
  const position = accounts.findIndex(({ id }) => id === message.accountId);
  return (
    <MessageRow
      message={message}
      compact={props.compact}
      mailbox={accounts[position]}
      folderLabel={
        allFolders && listMode !== 'folder'
          ? folderLabelOf(message, foldersOf(message, workspace.get()))
          : undefined
      }
      accountColor={colorAt(position)}
      time={formatListDate(message.date)}
      opened={mark.includes('o')}
      checked={mark.includes('c')}
      canToggle={!mark.includes('f')}
      busy={props.busy}
      searchQuery={props.highlight}
      senderQuery={props.sender}
      onActivate={(event) => workspace.activateRow(message, event)}
      onToggle={(event) => workspace.toggleRow(message, event)}
      onContextMenu={(opener, x, y) => workspace.openRowMenu(message, opener, x, y)}
      onToggleStar={() => workspace.setMessageFlags(message, { starred: !message.starred })}
      onMoveDragStart={(event) => workspace.startMessageDrag(message, event)}
      onMoveDragEnd={workspace.endMessageDrag}
    />
  );
});
