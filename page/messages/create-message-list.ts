import { browserPage } from '../kit/process/page-signals.ts';
import { FEED_PAGE_SIZE } from '../model/feed-state.ts';
import type { WorkspaceBase } from '../workspace/workspace-base.ts';
import { createBulkOperations } from './actions/bulk-operations.ts';
import { createShowChanges } from './actions/letter-changes.ts';
import { createMessageOperations } from './actions/message-operations.ts';
import { createRefreshMail } from './actions/refresh-mail.ts';
import { createRefusedChanges } from './actions/refused-changes.ts';
import { MessageFeed } from './feed/message-feed.ts';
import { requestMessageList } from './feed/message-list-request.ts';
import { createReadingSteps } from './reading/reading-sequence.ts';
import { createMessageDrag } from './selection/message-drag.ts';

declare module '../workspace/workspace.ts' {
  interface Workspace {
    messages: ReturnType<typeof createMessageList>;
  }
}

export function createMessageList(workspace: WorkspaceBase) {
  const feed = new MessageFeed({
    ...browserPage,
    list: (request, signal) => requestMessageList(workspace.mail, request, signal),
    publish: (state) => workspace.set({ feed: state }),
  });
  refillList(workspace, feed);
  const showChanges = createShowChanges(workspace, feed);
  const { takeBackRefused, watched } = createRefusedChanges(workspace, feed);
  const operations = createMessageOperations(workspace, feed, showChanges);
  const { runBulkAction, undoLastBulkAction } = createBulkOperations(workspace, feed, showChanges);
  const bulk = { runBulkAction: watched(runBulkAction), undoLastBulkAction: watched(undoLastBulkAction) };
  return {
    feed,
    takeBackRefused,
    ...operations,
    moveOpenMessage: watched(operations.moveOpenMessage),
    ...bulk,
    ...createReadingSteps(workspace, feed, operations),
    ...createMessageDrag(workspace, bulk),
    ...createRefreshMail(workspace, feed),
  };
}

/** After letters were moved away, a short list loads the next page by itself. */
function refillList({ view, subscribe }: WorkspaceBase, feed: MessageFeed): void {
  let shown = view();
  subscribe(() => {
    const before = shown;
    shown = view();
    const { length } = shown.messages;
    const isSameList = shown.signature === before.signature;
    if (isSameList && length < before.messages.length && length < FEED_PAGE_SIZE / 2) void feed.loadMore();
  });
}
