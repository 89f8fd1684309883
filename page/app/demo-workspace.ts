import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';
import { DEMO_ACCOUNTS } from '../demo/demo-messages.ts';
import { memoizeLast } from '../kit/state/memoize.ts';
import type { MailService } from '../workspace/mail-service.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { initialStateSnapshot, type WorkspaceState } from '../workspace/workspace-state.ts';
import { createWorkspace } from './create-workspace.ts';
import { followView } from './start-workspace.ts';

/** A second workspace with made-up letters, shown in place of the user's own, which keeps running in the background. */
export function createDemoWorkspace(own: Workspace, mail: MailService): Workspace {
  const { setDemo, changeAppearance, refreshStateSnapshot } = own;
  const demo = { ...createWorkspace(mail), setDemo, changeAppearance, refreshStateSnapshot };
  demo.set({ ...sharedWith(own.get()), demo: true, starting: false });
  return demo;
}

export function startDemo(demo: Workspace, own: Workspace, signal: AbortSignal): void {
  followView(demo, signal);
  signal.addEventListener(
    'abort',
    own.subscribe(() => demo.set(sharedWith(own.get()))),
  );
}

/** The demo shares the program's look and the sync account, but no mailbox of the user. */
function sharedWith({ appearance, systemDark, snapshot }: WorkspaceState): Partial<WorkspaceState> {
  return { appearance, systemDark, snapshot: withoutMail(snapshot) };
}

const withoutMail = memoizeLast(
  ({ version, sync, withoutSyncService }: StateSnapshot): StateSnapshot => ({
    ...initialStateSnapshot,
    version,
    sync,
    ...(withoutSyncService && { withoutSyncService }),
    accounts: DEMO_ACCOUNTS,
  }),
);
