import { type CSSProperties, memo, useDeferredValue, useRef, useState } from 'react';
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import { colorAt } from '../../accounts/account-colors.ts';
import { formatListDate } from '../../kit/format.ts';
import { useNearness, watchNearness } from '../../kit/lists/nearness.ts';
import type { FolderList } from '../../model/known-folders.ts';
import { foldersOf } from '../../model/known-folders.ts';
import { messageKey } from '../../model/message-keys.ts';
import type { OpenMessage } from '../../model/open-message.ts';
import { type MessageSelection, selectionKey } from '../../model/selection.ts';
import { folderLabelOf } from '../../model/standard-folders.ts';
import type { Workspace } from '../../workspace/workspace.ts';
import { MessageRow } from './message-row.tsx';

type RowFacts = {
  workspace: Workspace;
  compact: boolean;
  busy: boolean;
  highlight: string;
  sender: string;
  accounts: readonly PublicMailAccount[];
  /** Set when the list spans folders, so that each row names its folder. */
  showsFolders: boolean;
  folderList: FolderList | undefined;
  /** The start of today. After midnight the times in the list become dates. */
  today: number;
};

export type ListFacts = RowFacts & {
  openKey: string | undefined;
  selection: MessageSelection | undefined;
  spansFolders: boolean;
};

type Stretch = ListFacts & { messages: readonly OpenMessage[]; isFirst: boolean };

/** Whether a part of the list looks the same, although the array is new. */
export function sameStretch(before: Stretch, after: Stretch): boolean {
  const { messages, ...facts } = before;
  const names = Object.keys(facts) as (keyof typeof facts)[];
  return (
    names.every((name) => before[name] === after[name]) &&
    messages.length === after.messages.length &&
    messages.every((message, index) => message === after.messages[index])
  );
}

/**
 * The height of a part of the list until its rows are drawn. It doesn't follow later changes: whenever it did, the browser
 * would forget which rows it holds in place.
 */
export function useEstimatedHeight(messages: readonly OpenMessage[]): CSSProperties {
  const [rows] = useState(messages.length);
  return { '--rows': rows };
}

const watchBlocks = watchNearness('0px');

/** Redraws visible rows at once, and the others when the browser is idle or they come into sight. */
export const MessageBlock = memo(function MessageBlock({ isFirst, ...present }: Stretch) {
  const place = useRef<HTMLDivElement>(null);
  const isInSight = useNearness(place, watchBlocks, isFirst);
  // The first render skips rows outside the visible part.
  const later = useDeferredValue(isInSight === undefined ? undefined : present, undefined);
  const shown = isInSight ? present : later;
  return (
    <div ref={place} className="message-block" style={useEstimatedHeight(present.messages)}>
      {shown && <Rows {...shown} />}
    </div>
  );
}, sameStretch);

type RowsProps = ListFacts & { messages: readonly OpenMessage[] };

const Rows = memo(function Rows({ messages, openKey, selection, spansFolders, ...facts }: RowsProps) {
  const { sender, keys } = selection ?? {};
  return messages.map((message) => {
    const key = messageKey(message);
    const entry = sender ? selectionKey(message, spansFolders) : key;
    return (
      <ListedMessage
        key={key}
        message={message}
        opened={key === openKey}
        checked={keys?.has(entry) === true}
        canToggle={!sender || sender.messages?.has(entry) === true}
        {...facts}
      />
    );
  });
});

type ListedMessageProps = RowFacts & {
  message: OpenMessage;
  opened: boolean;
  checked: boolean;
  /** Set for messages of the selected sender; only these can be checked. */
  canToggle: boolean;
};

const ListedMessage = memo(function ListedMessage(props: ListedMessageProps) {
  const { workspace, message, accounts } = props;
  const position = accounts.findIndex(({ id }) => id === message.accountId);
  const mailbox = accounts[position];
  return (
    <MessageRow
      message={message}
      compact={props.compact}
      mailbox={mailbox}
      folderLabel={
        props.showsFolders ? folderLabelOf(message, foldersOf(message, workspace.get())) : undefined
      }
      accountColor={colorAt(position)}
      time={formatListDate(message.date, new Date(props.today))}
      opened={props.opened}
      checked={props.checked}
      canToggle={props.canToggle}
      busy={props.busy}
      searchQuery={props.highlight}
      senderQuery={props.sender}
      onActivate={(event) => workspace.selection.activateRow(message, event)}
      onToggle={(event) => workspace.selection.toggleRow(message, event)}
      onContextMenu={(opener, x, y) => workspace.selection.openRowMenu(message, opener, x, y)}
      onToggleStar={() => workspace.messages.setMessageFlags(message, { starred: !message.starred })}
      onMoveDragStart={(event) => workspace.messages.startMessageDrag(message, event)}
      onMoveDragEnd={workspace.messages.endMessageDrag}
    />
  );
});
