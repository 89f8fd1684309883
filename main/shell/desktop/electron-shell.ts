import { createHash } from 'node:crypto';
import { app, clipboard, dialog, Menu, protocol } from 'electron';
import type { DesktopShell } from '../desktop-shell.ts';
import { showApplicationMenu } from './application-menu.ts';
import { createFileDialogs } from './file-dialogs.ts';
import { type KeptSystemKey, keepSystemKey } from './kept-system-key.ts';
import { offerNewStart } from './new-start.ts';
import { notices } from './notices.ts';
import { openAddress } from './open-address.ts';
import { SCHEME } from './page-addresses.ts';
import { openPageWindow, type PageWindow } from './page-window.ts';
import { leaveStartMenu, portableProgram } from './portable-program.ts';
import { lockProfile, releaseProfile } from './profile-lock.ts';
import { refuseSwitches } from './refused-switches.ts';
import { createSecretStore } from './secret-store.ts';
import { trustSystemCertificates } from './system-certificates.ts';
import { createSystemEvents } from './system-events.ts';
import { systemFetch } from './system-fetch.ts';
import { createTray } from './tray.ts';

const PLATFORMS: Partial<Record<NodeJS.Platform, DesktopShell['platform']>> = {
  win32: 'windows',
  darwin: 'macos',
};

type ElectronShell = DesktopShell & {
  /** Resolves when the profile directory is chosen. Electron must not become ready before. */
  profileChosen: Promise<void>;
};

/** Must be called synchronously from the program's first file, because Electron becomes ready right after it. */
export function createElectronShell({ preload }: { preload: string }): ElectronShell {
  prepareBrowser();
  const { promise: profileChosen, resolve: chooseProfile } = Promise.withResolvers<void>();
  const events = createSystemEvents();
  const platform = PLATFORMS[process.platform] ?? 'linux';
  let window: PageWindow | undefined;
  let keptKey: KeptSystemKey | undefined;
  let isInStartMenu = false;
  let stopAsking = () => {};

  return {
    platform,
    isPackaged: app.isPackaged,
    profileChosen,
    async dataRoot() {
      return app.getPath('appData');
    },
    async lockInstance(directory, onSecondStart) {
      try {
        if (!(await lockProfile(directory, onSecondStart))) return false;
        if (platform === 'windows') {
          keptKey = keepSystemKey(directory);
          await keptKey.restore().catch(console.error);
        }
      } finally {
        chooseProfile();
      }
      await app.whenReady();
      return true;
    },
    async openWindow(options) {
      window = openPageWindow(options, { preload, opened: events.followSession });
      stopAsking = await trustSystemCertificates(app.getPath('userData'));
      return window;
    },
    createTray: async (options) => createTray(options),
    async showStandardMenu() {
      if (platform === 'macos') showApplicationMenu();
    },
    async setIdentity(id) {
      if (platform !== 'windows') return;
      const ownId = portableProgram() ? `${id}.portable` : id;
      isInStartMenu = true;
      app.setAppUserModelId(ownId);
      // With a random id, each start would register anew for clicks on notices and lose the earlier ones.
      const digits = createHash('sha256').update(ownId).digest('hex');
      app.setToastActivatorCLSID(digits.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*/, '{$1-$2-$3-$4-$5}'));
    },
    async showError(title, text) {
      dialog.showErrorBox(title, text);
    },
    on: events.on,
    async close() {
      stopAsking();
      releaseProfile();
      // The system releases everything else when the process ends.
      if (isInStartMenu && portableProgram()) await leaveStartMenu();
    },

    notices,
    dialogs: createFileDialogs(() => window?.native()),
    clipboard: { writeText: (text) => clipboard.writeText(text) },
    secrets: createSecretStore({
      keptKey: () => keptKey,
      onRefused: (failure) => void offerNewStart(failure).catch(console.error),
    }),
    openAddress,
    fetch: systemFetch,
  };
}

/** These settings only work before Electron is ready. */
function prepareBrowser(): void {
  if (app.isPackaged) refuseSwitches();
  protocol.registerSchemesAsPrivileged([
    {
      scheme: SCHEME,
      privileges: { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true },
    },
  ]);
  // Removes Electron's default menu, whose keys reload and zoom the page.
  Menu.setApplicationMenu(null);
  // Sets the language of the browser's own texts, such as the format of date fields.
  app.commandLine.appendSwitch('lang', 'ru');
  // All windows share the graphics process, so a letter full of shadows would block them for seconds.
  app.commandLine.appendSwitch('disable-gpu-rasterization');
}
