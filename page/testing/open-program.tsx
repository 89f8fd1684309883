/*
 * Runs the whole page in a browser test against a scripted bridge, and stops the workspace when
 * the test ends.
 */
import { onTestFinished } from 'vitest';
import { render } from 'vitest-browser-react';
import { createWorkspace } from '../app/create-workspace.ts';
import { MailWorkspace } from '../app/mail-workspace.tsx';
import { startWorkspace } from '../app/start-workspace.ts';
import { scriptedBridge } from './scripted-bridge.ts';

/** Starts the whole page with a scripted main process. */
export async function openProgram(...served: Parameters<typeof scriptedBridge>): Promise<void> {
  // The bridge has to be in place before the workspace is created and started, because the page
  // reaches the main process through this global.
  window.velmora = scriptedBridge(...served);
  const workspace = createWorkspace();
  // startWorkspace returns its own stop function, which is registered before rendering so that it
  // runs even if rendering fails.
  onTestFinished(startWorkspace(workspace));
  await render(<MailWorkspace workspace={workspace} />);
}
