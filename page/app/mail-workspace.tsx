import { useLayoutEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { Rail } from '../accounts/rail/rail.tsx';
import { createDemoMail } from '../demo/demo-mail.ts';
import { FolderSidebar } from '../folders/folder-sidebar.tsx';
import { MessageListPane } from '../messages/list/message-list-pane.tsx';
import { applyAppearance, saveAppearance } from '../model/appearance.ts';
import { ReadingPane } from '../reading/reading-pane.tsx';
import { useWorkspaceValue, type Workspace, WorkspaceContext } from '../workspace/workspace.ts';
import { createDemoWorkspace, startDemo } from './demo-workspace.ts';
import { OpenDialogs } from './dialogs.tsx';
import { FocusKeeper } from './focus-keeper.ts';
import { GuardedPart } from './guarded-part.tsx';
import { FOLDER_SCREENS, RAIL_SCREENS } from './screens.ts';
import { StartScreen } from './start-screen.tsx';
import { isProfileKnown } from './start-workspace.ts';
import { Toast } from './toast.tsx';
import { TopBar } from './top-bar.tsx';
import { WorkspaceShell } from './workspace-shell.tsx';

/** How long the window waits for its first list before it is drawn empty. Stored mail takes a tenth of that. */
const FIRST_MAIL_PATIENCE_MS = 250;

export function MailWorkspace({ workspace }: { workspace: Workspace }) {
  const [isFilled, setFilled] = useState(false);
  const shown = useDemo(workspace) ?? workspace;
  useLayoutEffect(() => onFirstMail(workspace, () => setFilled(true)), [workspace]);
  // Drawing the screen once with its mail is faster than drawing it empty and filling it step by step.
  if (!isFilled) return null;
  return (
    <WorkspaceContext value={shown}>
      <GuardedPart>
        <Screen />
      </GuardedPart>
    </WorkspaceContext>
  );
}

/** The demo's workspace while the demo is open. Its mailbox keeps the changes until the page is closed. */
function useDemo(workspace: Workspace): Workspace | undefined {
  const isOpen = useSyncExternalStore(workspace.subscribe, () => workspace.get().demoOpen);
  const [mail] = useState(createDemoMail);
  const demo = useMemo(
    () => (isOpen ? createDemoWorkspace(workspace, mail) : undefined),
    [isOpen, workspace, mail],
  );
  useLayoutEffect(() => {
    if (!demo) return;
    const closed = new AbortController();
    startDemo(demo, workspace, closed.signal);
    return () => closed.abort();
  }, [demo, workspace]);
  return demo;
}

/** Calls `tell` once, when the first list is there or has taken too long. */
function onFirstMail({ get, subscribe }: Workspace, tell: () => void): () => void {
  const finish = () => {
    stop();
    tell();
  };
  const check = () => {
    const { starting, feed } = get();
    if (!starting && !feed.loading) finish();
  };
  const timer = setTimeout(finish, FIRST_MAIL_PATIENCE_MS);
  const unsubscribe = subscribe(check);
  const stop = () => {
    clearTimeout(timer);
    unsubscribe();
  };
  check();
  return stop;
}

function Screen() {
  const appearance = useWorkspaceValue(({ get }) => get().appearance);
  const systemDark = useWorkspaceValue(({ get }) => get().systemDark);
  const modalOpen = useWorkspaceValue(({ view }) => view().modalOpen);
  const isKnown = useWorkspaceValue(({ get }) => isProfileKnown(get()));
  const closeFolders = useWorkspaceValue((workspace) => workspace.closeFolders);
  useLayoutEffect(() => {
    applyAppearance(appearance, systemDark);
    saveAppearance(appearance);
  }, [appearance, systemDark]);
  if (!isKnown) return <StartScreen />;
  return (
    <>
      <WorkspaceShell
        rail={
          <GuardedPart>
            <Rail screens={RAIL_SCREENS} />
          </GuardedPart>
        }
        focusEnabled={appearance.focus && !modalOpen}
      >
        <GuardedPart>
          <FolderSidebar screens={FOLDER_SCREENS} />
        </GuardedPart>
        <div className="main-area">
          <TopBar />
          <main className="panes" onPointerDownCapture={closeFolders}>
            <GuardedPart shown={({ get }) => get().feed.messages}>
              <MessageListPane />
            </GuardedPart>
            <GuardedPart shown={({ get }) => get().openMessage}>
              <ReadingPane />
            </GuardedPart>
          </main>
        </div>
      </WorkspaceShell>
      <OpenDialogs />
      <Toast />
      <FocusKeeper />
    </>
  );
}
