import { app, type BrowserWindow, Notification, powerMonitor } from 'electron';
import { followWindowsTimeZone } from '../../kit/system/system-time-zone.ts';
import type { DesktopShell, ShellEvents } from '../desktop-shell.ts';

type SystemEvents = {
  on: DesktopShell['on'];
  /** Windows reports the end of the session only to windows. */
  followSession(window: BrowserWindow): void;
};

/** Passes on the system's events. The listeners decide what follows. */
export function createSystemEvents(): SystemEvents {
  const listeners: { [Event in keyof ShellEvents]: Set<() => void> } = {
    quit: new Set(),
    sessionEnd: new Set(),
    activate: new Set(),
    resume: new Set(),
  };
  const tell = (event: keyof ShellEvents) => () => {
    for (const listener of listeners[event]) listener();
  };

  /**
   * Asks the system to wait, because it would otherwise end the program at once, while a letter is being saved.
   * Windows may still end it after a few seconds, so letters are also saved during typing.
   */
  const waitForEnd = (event?: Pick<Event, 'preventDefault'>) => {
    event?.preventDefault();
    tell('sessionEnd')();
  };

  // The program quits by itself after the page has closed and everything is stored.
  app.on('before-quit', (event) => {
    event.preventDefault();
    tell('quit')();
  });
  app.on('window-all-closed', () => {});
  app.on('activate', tell('activate'));
  if (process.platform === 'win32') {
    // If Windows doesn't answer, the time zone stays as it is.
    const followZone = () => void followWindowsTimeZone().catch(() => {});
    followZone();
    app.on('browser-window-focus', followZone);
    listeners.resume.add(followZone);
  }
  void app.whenReady().then(() => {
    powerMonitor.on('resume', tell('resume'));
    powerMonitor.on('shutdown', waitForEnd);
    // Windows also lists the notices of earlier starts, which have no listener any more.
    if (process.platform === 'win32') Notification.handleActivation(tell('activate'));
  });

  return {
    on(event, listener) {
      listeners[event].add(listener);
      return () => void listeners[event].delete(listener);
    },
    followSession(window) {
      window.on('query-session-end', waitForEnd);
      // Windows ends the program as soon as this handler returns, so asynchronous work started here is lost.
      window.on('session-end', tell('sessionEnd'));
    },
  };
}
