import { app, type BrowserWindow, powerMonitor } from 'electron';
import { followWindowsTimeZone } from '../../kit/system-time-zone.ts';
import type { DesktopShell, ShellEvents } from '../desktop-shell.ts';

type SystemEvents = {
  on: DesktopShell['on'];
  /** Only a window hears that Windows ends the session. */
  followSession(window: BrowserWindow): void;
};

/** Hears what the system wants of the program. It leaves what follows from it to those who listen. */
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
   * Otherwise the system ends the program at once, and with it a letter that is just being saved. Windows may still do so
   * after seconds: a letter is therefore also saved while it is written.
   */
  const waitForEnd = (event?: Pick<Event, 'preventDefault'>) => {
    event?.preventDefault();
    tell('sessionEnd')();
  };

  // The program ends by itself, when the page may be left and everything is stored.
  app.on('before-quit', (event) => {
    event.preventDefault();
    tell('quit')();
  });
  app.on('window-all-closed', () => {});
  app.on('activate', tell('activate'));
  if (process.platform === 'win32') {
    // Without an answer the zone stays as it was.
    const followZone = () => void followWindowsTimeZone().catch(() => {});
    followZone();
    app.on('browser-window-focus', followZone);
    listeners.resume.add(followZone);
  }
  void app.whenReady().then(() => {
    powerMonitor.on('resume', tell('resume'));
    powerMonitor.on('shutdown', waitForEnd);
  });

  return {
    on(event, listener) {
      listeners[event].add(listener);
      return () => void listeners[event].delete(listener);
    },
    followSession(window) {
      window.on('query-session-end', waitForEnd);
      // Windows ends the program as soon as this returns. What is only begun here is lost.
      window.on('session-end', tell('sessionEnd'));
    },
  };
}
