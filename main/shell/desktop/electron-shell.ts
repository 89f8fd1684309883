import { app, protocol } from 'electron';
import type { DesktopShell } from '../desktop-shell.ts';

/** The window's own addresses. */
const SCHEME = 'velmora-mail';

type Options = {
  /** The built script that joins the page to the main process. */
  preload: string;
};

export function createElectronShell(_: Options): DesktopShell {
  protocol.registerSchemesAsPrivileged([
    {
      scheme: SCHEME,
      privileges: { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true },
    },
  ]);
  return {
    platform: process.platform === 'win32' ? 'windows' : 'macos',
    isPackaged: app.isPackaged,
    dataRoot: async () => app.getPath('appData'),
  } as DesktopShell; // The rest follows.
}
