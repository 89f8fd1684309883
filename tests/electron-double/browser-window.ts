/*
 * Models windows without drawing any: options and state are kept for tests to read, and each
 * window enters `desktop.windows` when it is created. Closing runs through several stages. `close`
 * asks the program and then the page, `destroy` ends the window without asking, and the last
 * window to go raises `window-all-closed` or quits the program.
 */
import { application } from './app.ts';
import { desktop, requirePlatform, requireReady } from './desktop.ts';
import { ShellEvents, strict } from './strict.ts';
import { DoubleContents } from './web-contents.ts';

/** A window with the options that the program gave it, and the user's actions on it. */
export class DoubleWindow extends ShellEvents {
  readonly options: Electron.BrowserWindowConstructorOptions;
  readonly contents: DoubleContents;
  readonly webContents: Electron.WebContents;
  state = { isVisible: false, isMinimized: false, isFullScreen: false, isFocused: false };
  #isDestroyed = false;

  constructor(options: Electron.BrowserWindowConstructorOptions = {}) {
    super(
      ...['close', 'closed', 'page-title-updated', 'query-session-end', 'session-end', 'leave-full-screen'],
      'ready-to-show',
    );
    requireReady('BrowserWindow');
    this.options = options;
    this.contents = new DoubleContents(options.webPreferences ?? {}, options.width ?? 800);
    this.webContents = strict('webContents', this.contents as unknown as Electron.WebContents, () =>
      this.contents.isDestroyed(),
    );
    // As in Electron, a window is visible from the start unless `show` is false.
    this.state.isVisible = options.show ?? true;
    desktop.windows.push(this);
  }

  isDestroyed = () => this.#isDestroyed;
  isMinimized = () => this.state.isMinimized;
  isFullScreen = () => this.state.isFullScreen;
  removeMenu = () => requirePlatform('win.removeMenu', 'win32', 'linux');
  show() {
    this.state.isVisible = true;
  }
  hide() {
    this.state.isVisible = false;
  }
  focus() {
    // A hidden or minimized window can't take the focus, so it has to be shown or restored first.
    this.state.isFocused = this.state.isVisible && !this.state.isMinimized;
  }
  restore() {
    this.state.isMinimized = false;
  }
  setFullScreen(isFullScreen: boolean) {
    // The change comes after the call has returned, so `isFullScreen` still gives the old value
    // until then.
    setImmediate(() => {
      this.state.isFullScreen = isFullScreen;
      if (!isFullScreen) this.emit('leave-full-screen');
    });
  }

  /** The close button does the same. */
  close() {
    if (this.ask('close')) return;
    setImmediate(async () => {
      // The window may have been destroyed since `close` was called, and its page must not be
      // asked then.
      if (!this.#isDestroyed && (await this.contents.mayBeLeft())) this.destroy();
    });
  }
  destroy() {
    if (this.#isDestroyed) return;
    this.contents.destroy();
    // Set before `closed` is emitted, so that listeners already find the window destroyed. It also
    // makes a second call do nothing.
    this.#isDestroyed = true;
    this.emit('closed');
    // Destroyed windows stay in the list, so its length says nothing about how many are open.
    if (!desktop.windows.every((window) => window.isDestroyed())) return;
    // `emit` returns false if nobody listens, and then the program is asked to quit.
    if (!application.emit('window-all-closed')) application.quit();
  }
}

/** The window as the program sees it. */
export const BrowserWindow = new Proxy(DoubleWindow, {
  // The program receives the strict wrapper, while `desktop.windows` holds the plain window for
  // the tests.
  construct(_, [options]) {
    const window = new DoubleWindow(options);
    return strict('BrowserWindow', window, window.isDestroyed);
  },
});
