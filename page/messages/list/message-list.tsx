import { memo, useRef, useState } from 'react';
import { useNearness, watchNearness } from '../../kit/lists/nearness.ts';
import { messageKey } from '../../model/message-keys.ts';
import type { OpenMessage } from '../../model/open-message.ts';
import { isCollecting } from '../../model/selection.ts';
import { useWorkspace } from '../../workspace/workspace.ts';
import { createLastingParts } from './lasting-parts.ts';
import { type ListFacts, MessageBlock, sameStretch, useEstimatedHeight } from './message-block.tsx';

const SECTION_SIZE = 200;
const BLOCK_SIZE = 10;
/** The approximate height of a block in each view, and of everything above and below the list. */
const BLOCK_HEIGHT = 870;
const COMPACT_BLOCK_HEIGHT = 470;
const OTHER_HEIGHT = 220;

const watchSections = watchNearness('3000px');

/**
 * Draws lists with thousands of rows. Rows are held in sections, and only sections near the visible part have them.
 * Within a section, visible blocks are drawn first and the others when the browser is idle.
 */
export function MessageList({ messages }: { messages: readonly OpenMessage[] }) {
  const { workspace, state, view } = useWorkspace();
  const { openMessage, selection } = state;
  const current = selection?.view === view.signature ? selection : undefined;
  const [sectionsOf] = useState(() => createLastingParts(SECTION_SIZE));
  const showsFolders = view.allFolders && view.listMode !== 'folder';
  const facts: ListFacts = {
    workspace,
    openKey: openMessage && messageKey(openMessage),
    selection: current,
    spansFolders: view.spansFolders,
    showsFolders,
    compact: state.appearance.messageListView === 'compact',
    busy: state.busy || isCollecting(current),
    highlight: view.highlightQuery,
    sender: view.search.options.from ?? '',
    accounts: view.accounts,
    // The folder list changes with every letter that is read, which would redraw all rows, so it is passed only where
    // rows name their folder.
    folderList: showsFolders ? state.folderList : undefined,
    today: new Date().setHours(0, 0, 0, 0),
  };
  return sectionsOf(messages).map((section, index) => (
    <MessageSection key={section.id} isFirst={index === 0} messages={section.messages} {...facts} />
  ));
}

/** The number of blocks that fill the window and are drawn first. */
function countFirstBlocks(isCompact: boolean): number {
  return Math.ceil((window.innerHeight - OTHER_HEIGHT) / (isCompact ? COMPACT_BLOCK_HEIGHT : BLOCK_HEIGHT));
}

type SectionProps = ListFacts & { messages: readonly OpenMessage[]; isFirst: boolean };

const MessageSection = memo(function MessageSection({ messages, isFirst, ...facts }: SectionProps) {
  const place = useRef<HTMLDivElement>(null);
  const isNear = useNearness(place, watchSections, isFirst);
  const [blocksOf] = useState(() => createLastingParts(BLOCK_SIZE));
  const firstBlocks = isFirst ? countFirstBlocks(facts.compact) : 0;
  return (
    <div ref={place} className="message-section" style={useEstimatedHeight(messages)}>
      {isNear &&
        blocksOf(messages).map((block, index) => (
          <MessageBlock key={block.id} isFirst={index < firstBlocks} messages={block.messages} {...facts} />
        ))}
    </div>
  );
}, sameStretch);
