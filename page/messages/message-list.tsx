import { memo, useMemo, useRef } from 'react';
import { inParts } from '../kit/in-parts.ts';
import { useNearness, watchNearness } from '../kit/nearness.ts';
import { messageKey } from '../model/message-keys.ts';
import { isCollecting } from '../model/selection.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import type { OpenMessage } from '../workspace/workspace-state.ts';
import { type ListFacts, MessageBlock, sameStretch } from './message-block.tsx';

const SECTION_SIZE = 200;
const BLOCK_SIZE = 10;
/** About the height of a block in either view, and of what the window shows above and below the list. */
const BLOCK_HEIGHT = 870;
const COMPACT_BLOCK_HEIGHT = 470;
const OTHER_HEIGHT = 220;

const watchSections = watchNearness('3000px');

/**
 * The rows of a list. Thousands of them are held in sections, of which only those near the visible part have their
 * rows. A section draws its rows in blocks: those in sight at once, the others when there is time.
 */
export function MessageList({ messages }: { messages: readonly OpenMessage[] }) {
  const { workspace, state, view } = useWorkspace();
  const { openMessage, selection } = state;
  const current = selection?.view === view.signature ? selection : undefined;
  const sections = useMemo(() => inParts(messages, SECTION_SIZE), [messages]);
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
    // The list of folders changes with every letter that is read, and all rows would be drawn anew with it.
    folderList: showsFolders ? state.folderList : undefined,
    today: new Date().setHours(0, 0, 0, 0),
  };
  return sections.map((section, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a section is its place in the list
    <MessageSection key={index} isFirst={index === 0} messages={section} {...facts} />
  ));
}

/** The rows of these blocks fill the window, and are drawn at once. */
function countFirstBlocks(isCompact: boolean): number {
  return Math.ceil((window.innerHeight - OTHER_HEIGHT) / (isCompact ? COMPACT_BLOCK_HEIGHT : BLOCK_HEIGHT));
}

type SectionProps = ListFacts & { messages: readonly OpenMessage[]; isFirst: boolean };

const MessageSection = memo(function MessageSection({ messages, isFirst, ...facts }: SectionProps) {
  const place = useRef<HTMLDivElement>(null);
  const isNear = useNearness(place, watchSections, isFirst);
  const blocks = useMemo(() => inParts(messages, BLOCK_SIZE), [messages]);
  const firstBlocks = isFirst ? countFirstBlocks(facts.compact) : 0;
  return (
    <div ref={place} className="message-section">
      {isNear &&
        blocks.map((block, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a block is its place in the section
          <MessageBlock key={index} isFirst={index < firstBlocks} messages={block} {...facts} />
        ))}
    </div>
  );
}, sameStretch);
