/*
 * Draws the message rows in memoized blocks. MessageList reduces what differs between rows, such
 * as being open or checked, to plain strings and flags for each block, and sameBlock compares
 * these to decide whether a block is drawn again. Whatever a row shows must therefore reach its
 * block as a prop or change one, or the row stays stale.
 */
import { memo } from 'react';
import { formatListDate } from '../kit/format.ts';
import { messageKey } from '../messages/message-keys.ts';
import { foldersOf } from '../messages/message-place.ts';
import { MessageRow } from '../messages/message-row.tsx';
import { folderLabelOf } from '../messages/standard-folders.ts';
import { colorAt } from './constants.ts';
import { useWorkspace, type Workspace } from './workspace.ts';
import type { OpenMessage } from './workspace-state.ts';

/**
 * A list of 100 messages gives blocks that start at 0, 40 and 80, the last with 20 rows.
 */
const BLOCK_SIZE = 40;
const NOTHING = new Set<string>();

/** The rows of a list, in blocks: a key press in a list of thousands redraws only the blocks it concerns. */
export function MessageList({ messages }: { messages: readonly OpenMessage[] }) {
  const { workspace, state, view } = useWorkspace();
  const { openMessage, selection } = state;
  const openKey = openMessage && messageKey(openMessage);
  // A selection counts only for the view it was made in. After a switch to another view, its keys
  // check no rows here.
  const checked = selection?.view === view.signature ? selection.keys : NOTHING;
  const blocks = [];
  for (let start = 0; start < messages.length; start += BLOCK_SIZE) {
    const block = messages.slice(start, start + BLOCK_SIZE);
    const keys = block.map(messageKey);
    // The marks are one string so that they compare by value. If the first of three messages is
    // open and checked and the third is checked, they read "oc,,c". The block doesn't read the
    // signature itself: it is passed so that a change of view redraws the block.
    blocks.push(
      <MessageBlock
        key={start}
        workspace={workspace}
        messages={block}
        marks={keys.map((key) => (key === openKey ? 'o' : '') + (checked.has(key) ? 'c' : '')).join()}
        compact={state.appearance.messageListView === 'compact'}
        busy={state.busy}
        selecting={selection?.view === view.signature && selection.mode !== undefined}
        highlight={view.highlightQuery}
        sender={view.search.options.from ?? ''}
        signature={view.signature}
      />,
    );
  }
  return blocks;
}

type BlockProps = {
  workspace: Workspace;
  messages: readonly OpenMessage[];
  /** Per message: "o" when it is open, "c" when it is checked. */
  marks: string;
  compact: boolean;
  busy: boolean;
  selecting: boolean;
  highlight: string;
  sender: string;
  signature: string;
};

const MessageBlock = memo(function MessageBlock(props: BlockProps) {
  const { workspace, messages, compact, busy, highlight, sender } = props;
  // Splitting restores one entry per message, empty ones included, so the index matches that of
  // the message.
  const marks = props.marks.split(',');
  // Read while drawing, not passed as a prop, so a new view object alone doesn't redraw the block.
  const view = workspace.view();
  // Folder labels are left out when the list is grouped by folder.
  const spansFolders = view.allFolders && view.listMode !== 'folder';
  return messages.map((message, index) => {
    // One position supplies both the mailbox and its colour, so colours follow the order of the
    // accounts.
    const position = view.accounts.findIndex(({ id }) => id === message.accountId);
    const mark = marks[index] ?? '';
    return (
      <MessageRow
        key={messageKey(message)}
        message={message}
        compact={compact}
        mailbox={view.accounts[position]}
        folderLabel={spansFolders ? folderLabelOf(message, foldersOf(message, workspace.get())) : undefined}
        accountColor={colorAt(position)}
        time={formatListDate(message.date)}
        opened={mark.includes('o')}
        selectionMode={props.selecting}
        checked={mark.includes('c')}
        busy={busy}
        searchQuery={highlight}
        senderQuery={sender}
        onActivate={(event) => workspace.activateRow(message, event)}
        onToggle={(event) => workspace.toggleRow(message, event)}
        onContextMenu={(opener, x, y) => workspace.openRowMenu(message, opener, x, y)}
        onToggleStar={() => workspace.setMessageFlags(message, { starred: !message.starred })}
        onMoveDragStart={(event) => workspace.startMessageDrag(message, event)}
        onMoveDragEnd={workspace.endMessageDrag}
      />
    );
  });
}, sameBlock);

function sameBlock(before: BlockProps, after: BlockProps): boolean {
  // The messages are set apart because slice makes a new array at each redraw, so comparing the
  // arrays themselves would never find them equal.
  const { messages, ...rest } = before;
  // Taking the names from the object means that a prop added later is compared without a change
  // here.
  const others = Object.keys(rest) as (keyof typeof rest)[];
  return (
    others.every((name) => before[name] === after[name]) &&
    messages.length === after.messages.length &&
    messages.every((message, index) => message === after.messages[index])
  );
}
