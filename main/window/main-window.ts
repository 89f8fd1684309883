import type { PageEvent } from '../bridge/page-script.ts';
import type { DesktopShell, DesktopWindow, Tray, WindowOptions } from '../shell/desktop-shell.ts';

/** How long a page may keep a session from ending, to save what was just written. */
const SESSION_END_PATIENCE = 3_000;
const RETRY_PAUSE = 250;

export type MainWindow = {
  open(options: Omit<WindowOptions, 'hidesOnClose' | 'onClosed'>): Promise<DesktopWindow>;
  /** The window while it is open. */
  current(): DesktopWindow | undefined;
  /** Shows the window, from wherever it is. False when there is none to show, or the program is ending. */
  reveal(): Promise<boolean>;
  send(event: PageEvent, payload?: unknown): void;
  /**
   * Closes the window and with it the program, unless the page refuses to be left. A page that saves a letter refuses
   * for a moment; `patience` is how many milliseconds it may do so.
   */
  quit(patience?: number): Promise<void>;
  /** True from a request to quit on, unless the page refused, and while the user's session ends. */
  isEnding(): boolean;
  /** Settles when the window has closed for good. */
  closed: Promise<void>;
};

/** The program's one window: when it hides, when it closes, and when closing it ends the program. */
export function createMainWindow(shell: DesktopShell, appName: string): MainWindow {
  const closed = Promise.withResolvers<void>();
  let window: DesktopWindow | undefined;
  let tray: Tray | undefined;
  let quitting = false;
  let sessionEnding = false;
  const isEnding = () => quitting || sessionEnding;

  async function revealMainWindow() {
    if (isEnding() || !window) return false;
    // A window that closes at this moment can't be shown any more.
    return window.reveal().then(
      () => true,
      () => false,
    );
  }

  async function quit(patience = 0) {
    if (isEnding()) return;
    quitting = true;
    if ((await closeWithin(patience)) || sessionEnding) return;
    // The page is still saving a draft. The user sees it and quits again.
    quitting = false;
    await revealMainWindow();
  }

  async function endWithSession() {
    if (sessionEnding) return;
    sessionEnding = true;
    if (!(await closeWithin(SESSION_END_PATIENCE))) await window?.destroy();
  }

  /** False when the page still refuses to be left after that time. */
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
    // Without an icon the program runs too; closing its window then ends it.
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
      // The window may close at this moment; then there is nobody left to tell.
      window?.send(event, payload).catch(() => {});
    },
    quit,
    isEnding,
    closed: closed.promise,
  };
}
