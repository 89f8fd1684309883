import { browserPage } from '../kit/page-signals.ts';
import type { WorkspaceBase } from '../workspace/workspace-base.ts';
import { createBulkOperations } from './bulk-operations.ts';
import { MessageFeed } from './feed/message-feed.ts';
import { requestMessageList } from './feed/message-list-request.ts';
import { createShowChanges } from './letter-changes.ts';
import { createMessageDrag } from './message-drag.ts';
import { createMessageOperations } from './message-operations.ts';
import { createReadingSteps } from './reading-sequence.ts';
import { createRefreshMail } from './refresh-mail.ts';

/** The feed behind the list, and what can be done to its messages. */
export function createMessageList(workspace: WorkspaceBase) {
  const feed = new MessageFeed({
    ...browserPage,
    list: requestMessageList,
    publish: (state) => workspace.set({ feed: state }),
  });
  const showChanges = createShowChanges(workspace, feed);
  const operations = createMessageOperations(workspace, feed, showChanges);
  const bulk = createBulkOperations(workspace, feed, showChanges);
  return {
    feed,
    ...operations,
    ...bulk,
    ...createReadingSteps(workspace, feed, operations),
    ...createMessageDrag(workspace, bulk),
    ...createRefreshMail(workspace, feed),
  };
}
