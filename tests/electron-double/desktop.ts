import type { DoubleWindow } from './browser-window.ts';
import type { Notification, Tray } from './electron.ts';

/** The state of the desktop around the program, for tests to read and change. */
export const desktop = {
  isReady: false,
  exitCode: Promise.withResolvers<number>(),
  windows: [] as DoubleWindow[],
  /** The data directories of other running programs. */
  lockedDirectories: new Set<string>(),
  /** Addresses outside the program that the window has requested. */
  reached: [] as string[],
  /** The part of the screen that windows can use. */
  workAreaSize: { width: 1920, height: 1040 },
  clipboard: '',
  hasBrowser: true,
  /** Addresses opened in the user's other programs. */
  opened: [] as string[],
  trays: [] as Tray[],
  notices: [] as Notification[],
  /** Clicks on a notice that an earlier start of the program has shown. */
  clickOldNotice: () => {},
  /** The context menus that were shown. */
  menus: [] as Parameters<typeof Electron.Menu.buildFromTemplate>[0][],
  errors: [] as { title: string; content: string }[],
  /** The files that the user chooses in the next dialogs. */
  chosenFiles: [] as string[],
  /** The system's message boxes so far; `chosenButton` answers the next one. */
  questions: [] as Electron.MessageBoxOptions[],
  chosenButton: 0,
  isStartedAnew: false,
  dialogs: [] as (Electron.OpenDialogOptions | Electron.SaveDialogOptions)[],
  /**
   * Whether the system gives the program its key at the first request, and which service stores it on Linux. A key
   * locked by one Windows can't be opened by another.
   */
  keyring: { givesKey: true, windows: 'old', backend: 'gnome_libsecret' as 'gnome_libsecret' | 'basic_text' },
  /** The memory of each process in kilobytes. */
  memory: new Map<number, number>(),
};

export function requireReady(what: string): void {
  if (!desktop.isReady) throw new Error(`${what} can only be used after the app is ready`);
}

export function requirePlatform(what: string, ...platforms: NodeJS.Platform[]): void {
  if (!platforms.includes(process.platform)) throw new Error(`${what} does not exist on ${process.platform}`);
}
