import type { PageEvent } from '../bridge/page-script.ts';
import type { DesktopShell, DesktopWindow, Tray, WindowOptions } from '../shell/desktop-shell.ts';

/** How long the page may delay the end of the user's session to save recent changes. */
const SESSION_END_PATIENCE = 3_000;
const RETRY_PAUSE = 250;

export type MainWindow = {
  open(options: Omit<WindowOptions, 'hidesOnClose' | 'onClosed'>): Promise<DesktopWindow>;
  /** The window; undefined after it has closed. */
  current(): DesktopWindow | undefined;
  /** Shows the window, even if it is hidden or minimised. Returns false if there is none or the program is ending. */
  reveal(): Promise<boolean>;
  send(event: PageEvent, payload?: unknown): void;
  /**
   * Closes the window and ends the program, unless the page refuses. A page that is saving a letter refuses for a
   * moment; `patience` is the time to wait for it, in milliseconds.
   */
  quit(patience?: number): Promise<void>;
  /** True after a request to quit, unless the page refused, and while the user's session ends. */
  isEnding(): boolean;
  /** Resolves when the window has closed for good. */
  closed: Promise<void>;
};

/** Manages the program's only window: when it hides, when it closes, and when closing it ends the program. */
export function createMainWindow(shell: DesktopShell, appName: string): MainWindow {
  const closed = Promise.withResolvers<void>();
  let window: DesktopWindow | undefined;
  let tray: Tray | undefined;
  let quitting = false;
  let sessionEnding = false;
  const isEnding = () => quitting || sessionEnding;

  async function revealMainWindow() {
    if (isEnding() || !window) return false;
    // Fails if the window is just closing.
    return window.reveal().then(
      () => true,
      () => false,
    );
  }

  async function quit(patience = 0) {
    if (isEnding()) return;
    quitting = true;
    if ((await closeWithin(patience)) || sessionEnding) return;
    // The page is still saving a draft. The window is shown, so that the user can see it and quit again.
    quitting = false;
    await revealMainWindow();
  }

  async function endWithSession() {
    if (sessionEnding) return;
    sessionEnding = true;
    if (!(await closeWithin(SESSION_END_PATIENCE))) await window?.destroy();
  }

  /** Returns false if the page still refuses to close after this time. */
  async function closeWithin(patience: number): Promise<boolean> {
    const deadline = performance.now() + patience;
    while (window && !(await window.close())) {
      if (performance.now() >= deadline) return false;
      await new Promise((resolve) => setTimeout(resolve, RETRY_PAUSE));
    }
    return true;
  }

  async function createTray(icon: string) {
    if (shell.platform !== 'windows') return undefined;
    const show = () => void revealMainWindow();
    const menu = [
      { label: `Открыть ${appName}`, onClick: show },
      'separator' as const,
      { label: 'Выйти', onClick: () => void quit() },
    ];
    // Without a tray icon the program still works, and closing the window ends it.
    return shell.createTray({ icon, tooltip: appName, onClick: show, menu }).catch(() => undefined);
  }

  shell.on('quit', () => void quit());
  shell.on('sessionEnd', endWithSession);
  shell.on('activate', revealMainWindow);

  return {
    async open(options) {
      tray = await createTray(options.icon);
      window = await shell.openWindow({
        ...options,
        hidesOnClose: tray !== undefined || shell.platform === 'macos',
        onClosed() {
          window = undefined;
          void tray?.remove();
          closed.resolve();
        },
      });
      return window;
    },
    current: () => window,
    reveal: revealMainWindow,
    send(event, payload) {
      // Fails if the window is just closing. Then the event isn't needed.
      window?.send(event, payload).catch(() => {});
    },
    quit,
    isEnding,
    closed: closed.promise,
  };
}
