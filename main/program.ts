import type { ProfileLocation } from './profile/profile-directory.ts';
import type { DesktopShell } from './shell/desktop-shell.ts';
import type { MainWindow } from './window/main-window.ts';

export type Manifest = { version: string; velmoraStagingSync?: unknown };
/** What the system that starts the program brings along. */
export type Start = {
  shell: DesktopShell;
  env: NodeJS.ProcessEnv;
  /**
   * Overrides the sync service of this build. Only the script that starts the program can set it: an environment
   * variable could send the user's sign-in to a stranger.
   */
  syncOrigin?: string | undefined;
};

/** What is known once the profile is found and the window has been asked for. */
export type Program = Start & {
  manifest: Manifest;
  stagingOrigin: string | undefined;
  profile: ProfileLocation;
  mainWindow: MainWindow;
};
