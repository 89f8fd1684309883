import type { MessageSummary } from '../../shared/mail/message.ts';
import type { WorkspaceCore } from '../workspace/workspace-core.ts';
import type { WorkspaceState } from '../workspace/workspace-state.ts';
import type { WorkspaceView } from '../workspace/workspace-view.ts';
import { messageKey } from './message-keys.ts';
import type { MessageOperations } from './message-operations.ts';

/** Messages opened from a group of unread ones: they stay in its reading sequence after they were read. */
export type RetainedMessages = { view: string; group: string; messages: MessageSummary[] };

/** The step to a next message that must be fetched first. */
export type AutoAdvance = {
  view: string;
  group: string;
  anchor: string;
  readRevision: number;
  visited: ReadonlySet<string>;
  status: 'ready' | 'loading' | 'interrupted' | 'failed';
};

/** Where the open message stands among those it can be left for. */
export type ReadingPosition = {
  /** "2 / 1248", or empty when the message isn't in the sequence. */
  label: string;
  /** The group that the sequence belongs to. */
  group: string | undefined;
  previous: MessageSummary | undefined;
  next: MessageSummary | undefined;
  /** A next message may lie on a page that isn't loaded yet. */
  canFetchNext: boolean;
};

export function readingPosition(state: WorkspaceState, { messages }: WorkspaceView): ReadingPosition {
  const key = state.openMessage && messageKey(state.openMessage);
  const index = messages.findIndex((message) => messageKey(message) === key);
  return {
    label: index < 0 ? '' : `${index + 1} / ${messages.length}`,
    group: undefined,
    previous: messages[index - 1],
    next: index < 0 ? undefined : messages[index + 1],
    canFetchNext: false,
  };
}

export type ReadingSteps = ReturnType<typeof createReadingSteps>;

export function createReadingSteps(core: WorkspaceCore, { openMessage }: MessageOperations) {
  function step(direction: 'previous' | 'next'): void {
    const message = readingPosition(core.get(), core.view())[direction];
    if (message) void openMessage(message);
  }
  return { openPrevious: () => step('previous'), openNext: () => step('next') };
}
