import { createContext, useContext, useSyncExternalStore } from 'react';
import { createGroupActions } from '../accounts/group-actions.ts';
import { createFolderActions } from '../folders/folder-actions.ts';
import { browserPage } from '../kit/page-signals.ts';
import { createBulkOperations } from '../messages/bulk-operations.ts';
import { MessageFeed } from '../messages/feed/message-feed.ts';
import { requestListInTurn } from '../messages/feed/message-list-request.ts';
import { createMessageDrag } from '../messages/message-drag.ts';
import { createMessageOperations } from '../messages/message-operations.ts';
import { createReadingSteps } from '../messages/reading-sequence.ts';
import { createRefreshMail } from '../messages/refresh-mail.ts';
import { createSelectionActions } from '../messages/selection-actions.ts';
import { createSenderSelection } from '../messages/sender-selection.ts';
import { createReaderActions } from '../reading/reader-actions.ts';
import { createReminderActions } from '../reminders/reminder-actions.ts';
import { createSavedSearchActions } from '../search/saved-search-actions.ts';
import { createSearchActions } from '../search/search-actions.ts';
import { createDialogActions } from './dialog-actions.ts';
import { createNavigation } from './navigation.ts';
import { createSnapshotKeeper } from './snapshot-keeper.ts';
import { createNotices } from './toasts.ts';
import { createWorkspaceCore } from './workspace-core.ts';

export type Workspace = ReturnType<typeof createWorkspace>;

/** The screen without its looks: its state, what follows from it, and all that can be done. */
export function createWorkspace() {
  const core = createWorkspaceCore();
  const feed = new MessageFeed({
    ...browserPage,
    list: requestListInTurn,
    publish: (state) => core.set({ feed: state }),
  });
  const notices = createNotices(core);
  const dialogs = createDialogActions(core);
  const snapshot = createSnapshotKeeper(core, notices);
  const navigation = createNavigation(core, notices, dialogs, snapshot);
  const messages = createMessageOperations(core, feed, notices);
  const bulk = createBulkOperations(core, feed, notices);
  const reading = createReadingSteps(core, feed, notices, messages);
  return {
    ...core,
    feed,
    ...notices,
    ...dialogs,
    ...snapshot,
    ...navigation,
    ...messages,
    ...bulk,
    ...createSearchActions(core, dialogs),
    ...createSavedSearchActions(core, notices, snapshot),
    ...createSelectionActions(core, reading),
    ...createSenderSelection(core),
    ...reading,
    ...createMessageDrag(core, notices, bulk),
    ...createRefreshMail(core, feed, notices, snapshot),
    ...createReaderActions(core, notices, snapshot, dialogs),
    ...createFolderActions(core, notices, navigation, snapshot),
    ...createGroupActions(core, notices, navigation, snapshot),
    ...createReminderActions(core, navigation, snapshot, messages),
  };
}

export const WorkspaceContext = createContext<Workspace | undefined>(undefined);

function useWorkspaceContext(): Workspace {
  const workspace = useContext(WorkspaceContext);
  if (!workspace) throw new Error('There is no workspace around this component.');
  return workspace;
}

/** The workspace with its present state and view. */
export function useWorkspace() {
  const workspace = useWorkspaceContext();
  const state = useSyncExternalStore(workspace.subscribe, workspace.get);
  return { workspace, state, view: workspace.view() };
}

/** One value of the workspace, for what holds much else and must not be drawn anew at every change. */
export function useWorkspaceValue<Value>(select: (workspace: Workspace) => Value): Value {
  const workspace = useWorkspaceContext();
  return useSyncExternalStore(workspace.subscribe, () => select(workspace));
}
