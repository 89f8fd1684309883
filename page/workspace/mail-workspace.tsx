/*
 * Builds the root screen and the one workspace object behind it. MailWorkspace creates and starts
 * the workspace and hands it down through context, and Screen reads it from there to lay out the
 * panes, with dialogs and toasts beside the shell. Screen also applies the appearance settings to
 * the page and saves them.
 */
import { useLayoutEffect, useState } from 'react';
import { Rail } from '../accounts/rail/rail.tsx';
import { FolderSidebar } from '../folders/folder-sidebar.tsx';
import { MessageListPane } from '../messages/message-list-pane.tsx';
import { ReadingPane } from '../reading/reading-pane.tsx';
import { applyAppearance, saveAppearance } from '../settings/appearance.ts';
import { OpenDialogs } from './dialogs.tsx';
import { FocusKeeper } from './focus-keeper.ts';
import { startWorkspace } from './start-workspace.ts';
import { Toast } from './toast.tsx';
import { TopBar } from './top-bar.tsx';
import { createWorkspace, useWorkspaceValue, WorkspaceContext } from './workspace.ts';
import { WorkspaceShell } from './workspace-shell.tsx';

/** The page's one root screen. Everything else is a dialog over it. */
export function MailWorkspace() {
  // Passing the function itself, not its result, lets React create the workspace on mount and keep
  // that object through later redraws.
  const [workspace] = useState(createWorkspace);
  // Before the first paint, so that the main process already looks for the mail meanwhile.
  useLayoutEffect(() => startWorkspace(workspace), [workspace]);
  return (
    <WorkspaceContext value={workspace}>
      <Screen />
    </WorkspaceContext>
  );
}

function Screen() {
  // Each selector picks a single value, so Screen depends on these four and not on the whole
  // state.
  const appearance = useWorkspaceValue(({ get }) => get().appearance);
  const systemDark = useWorkspaceValue(({ get }) => get().systemDark);
  const modalOpen = useWorkspaceValue(({ view }) => view().modalOpen);
  const closeFolders = useWorkspaceValue((workspace) => workspace.closeFolders);
  // A layout effect runs before the browser paints, so a changed theme doesn't flash in its old
  // form. A change of the system's dark mode runs it as well.
  useLayoutEffect(() => {
    applyAppearance(appearance, systemDark);
    saveAppearance(appearance);
  }, [appearance, systemDark]);
  // The folders close in the capture phase, so a press anywhere in the panes reaches closeFolders
  // before the handlers of the rows and buttons inside. Focus mode is held off while a modal is
  // open.
  return (
    <>
      <WorkspaceShell rail={<Rail />} scale={appearance.scale} focusEnabled={appearance.focus && !modalOpen}>
        <FolderSidebar />
        <div className="main-area">
          <TopBar />
          <main className="panes" onPointerDownCapture={closeFolders}>
            <MessageListPane />
            <ReadingPane />
          </main>
        </div>
      </WorkspaceShell>
      <OpenDialogs />
      <Toast />
      <FocusKeeper />
    </>
  );
}
