import { createContext, useContext, useSyncExternalStore } from 'react';
import { MessageFeed } from '../messages/message-feed.ts';
import { requestMessageList } from '../messages/message-list-request.ts';
import { createMessageOperations } from '../messages/message-operations.ts';
import { createDialogActions } from './dialog-actions.ts';
import { createNavigation } from './navigation.ts';
import { createNotices } from './notices.ts';
import { browserPage } from './page-signals.ts';
import { createSearchActions } from './search-actions.ts';
import { createSnapshotKeeper } from './snapshot-keeper.ts';
import { createWorkspaceCore } from './workspace-core.ts';

export type Workspace = ReturnType<typeof createWorkspace>;

/** The screen without its looks: its state, what follows from it, and all that can be done. */
export function createWorkspace() {
  const core = createWorkspaceCore();
  const feed = new MessageFeed({
    ...browserPage,
    list: requestMessageList,
    publish: (messages) => core.set({ feed: messages }),
  });
  const notices = createNotices(core);
  const dialogs = createDialogActions(core);
  return {
    ...core,
    feed,
    ...notices,
    ...dialogs,
    ...createNavigation(core, notices, dialogs),
    ...createSearchActions(core, dialogs),
    ...createSnapshotKeeper(core, notices),
    ...createMessageOperations(core, feed, notices),
  };
}

export const WorkspaceContext = createContext<Workspace | undefined>(undefined);

/** The workspace with its present state and view. */
export function useWorkspace() {
  const workspace = useContext(WorkspaceContext);
  if (!workspace) throw new Error('useWorkspace outside the workspace');
  const state = useSyncExternalStore(workspace.subscribe, workspace.get);
  return { workspace, state, view: workspace.view() };
}
