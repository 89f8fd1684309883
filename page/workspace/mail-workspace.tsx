import { useEffect, useLayoutEffect, useState } from 'react';
import { WorkspaceShell } from '../accounts/workspace-shell.tsx';
import { applyAppearance, saveAppearance } from '../settings/appearance.ts';
import { OpenDialogs } from './dialogs.tsx';
import { FolderSidebar } from './folder-sidebar.tsx';
import { MessageListPane } from './message-list-pane.tsx';
import { Rail } from './rail.tsx';
import { ReadingPane } from './reading-pane.tsx';
import { startWorkspace } from './start-workspace.ts';
import { Toast } from './toast.tsx';
import { TopBar } from './top-bar.tsx';
import { createWorkspace, useWorkspace, WorkspaceContext } from './workspace.ts';
import './workspace.css';

/** The page's one root screen. Everything else is a dialog over it. */
export function MailWorkspace() {
  const [workspace] = useState(createWorkspace);
  useEffect(() => startWorkspace(workspace), [workspace]);
  return (
    <WorkspaceContext value={workspace}>
      <Screen />
    </WorkspaceContext>
  );
}

function Screen() {
  const { workspace, state, view } = useWorkspace();
  const { appearance, systemDark } = state;
  useLayoutEffect(() => {
    applyAppearance(appearance, systemDark);
    saveAppearance(appearance);
  }, [appearance, systemDark]);
  const closeFolders = () => {
    if (workspace.get().foldersPaneOpen) workspace.set({ foldersPaneOpen: false });
  };
  return (
    <>
      <WorkspaceShell
        rail={<Rail />}
        scale={appearance.scale}
        focusEnabled={appearance.focus && !view.modalOpen}
      >
        <FolderSidebar />
        <div className="main-area">
          <TopBar />
          <div className="panes" onPointerDownCapture={closeFolders}>
            <MessageListPane />
            <ReadingPane />
          </div>
        </div>
      </WorkspaceShell>
      <OpenDialogs />
      <Toast />
    </>
  );
}
