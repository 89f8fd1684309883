import type { DoubleWindow } from './browser-window.ts';
import type { Notification, Tray } from './electron.ts';

/** What the desktop around the program holds, for a test to look at and to change. */
export const desktop = {
  isReady: false,
  exitCode: Promise.withResolvers<number>(),
  windows: [] as DoubleWindow[],
  /** The data directories of other running programs. */
  lockedDirectories: new Set<string>(),
  /** Addresses outside the program that something in the window has reached. */
  reached: [] as string[],
  /** The room that the system leaves to windows. */
  workAreaSize: { width: 1920, height: 1040 },
  clipboard: '',
  hasBrowser: true,
  /** Addresses that the user's own programs were asked to open. */
  opened: [] as string[],
  trays: [] as Tray[],
  notices: [] as Notification[],
  /** The context menus that came up. */
  menus: [] as Parameters<typeof Electron.Menu.buildFromTemplate>[0][],
  errors: [] as { title: string; content: string }[],
  /** How the user answers the next file dialogs. */
  chosenFiles: [] as string[],
  /** The questions that the system has asked for the program, and the button that answers the next one. */
  questions: [] as Electron.MessageBoxOptions[],
  chosenButton: 0,
  isStartedAnew: false,
  dialogs: [] as (Electron.OpenDialogOptions | Electron.SaveDialogOptions)[],
  /**
   * Whether the system gives the program its key when that is first asked for, and who keeps it on Linux. What one Windows
   * has locked, another never opens.
   */
  keyring: { givesKey: true, windows: 'old', backend: 'gnome_libsecret' as 'gnome_libsecret' | 'basic_text' },
  /** What a process takes, in kilobytes. */
  memory: new Map<number, number>(),
};

export function requireReady(what: string): void {
  if (!desktop.isReady) throw new Error(`${what} can only be used after the app is ready`);
}

export function requirePlatform(what: string, ...platforms: NodeJS.Platform[]): void {
  if (!platforms.includes(process.platform)) throw new Error(`${what} does not exist on ${process.platform}`);
}
