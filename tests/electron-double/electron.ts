/*
 * Forms the module that the program imports, joining the larger doubles with the small ones
 * defined here. Calls leave their traces in `desktop`, such as notices, menus and opened
 * addresses, and questions to the user are answered from there, so a test must set `chosenFiles`
 * or `chosenButton` before the program asks. In the other direction, `electronDouble` lets a test
 * act on the program: `becomeReady` comes first, since windows, dialogs and requests throw before
 * it, and `quit` or `shutDown` ends the run.
 */
import { existsSync, readFileSync } from 'node:fs';
import { application, becomeReady, menuBar, quit } from './app.ts';
import { desktop, requirePlatform, requireReady } from './desktop.ts';
import { ShellEvents, strict } from './strict.ts';

/**
 * Stands in for Electron where it can't be installed: `import ... from 'electron'` leads here. It behaves as
 * Electron's type declarations say, and throws at any use beyond that.
 */
export { app, protocol } from './app.ts';
export { BrowserWindow } from './browser-window.ts';
export { session } from './session.ts';
export { utilityProcess } from './utility-process.ts';

type Template = Parameters<typeof Electron.Menu.buildFromTemplate>[0];

class DoubleMenu {
  readonly items: Template;
  constructor(items: Template) {
    // A separator passes with its `type` alone.
    if (!items.every(({ label, role, type }) => label ?? role ?? type)) {
      throw new TypeError('Invalid template for MenuItem: must have at least one of label, role or type');
    }
    this.items = items;
  }
  popup() {
    // Nothing is drawn; a test picks an entry from the recorded items.
    desktop.menus.push(this.items);
  }
  static buildFromTemplate(template: Template) {
    return new DoubleMenu(template);
  }
  static setApplicationMenu(menu: Electron.Menu | null) {
    menuBar.set(menu);
  }
}
export const Menu = strict('Menu', DoubleMenu);

export class Tray extends ShellEvents {
  menu: DoubleMenu | undefined;
  tooltip = '';
  #isDestroyed = false;
  constructor(image: string) {
    super('click');
    requireReady('Tray');
    // A wrong path fails here instead of leaving an icon that nobody can see.
    if (!existsSync(image)) throw new Error(`Failed to load image from path '${image}'`);
    desktop.trays.push(this);
  }
  setToolTip(text: string) {
    this.tooltip = text;
  }
  setContextMenu(menu: DoubleMenu) {
    this.menu = menu;
  }
  isDestroyed = () => this.#isDestroyed;
  destroy() {
    // The icon stays in `desktop.trays`, so tests have to ask `isDestroyed` to learn whether it is
    // still there.
    this.#isDestroyed = true;
  }
}

export class Notification extends ShellEvents {
  readonly options: Electron.NotificationConstructorOptions;
  constructor(options: Electron.NotificationConstructorOptions = {}) {
    super('click', 'close', 'failed');
    requireReady('Notification');
    this.options = options;
  }
  static isSupported = () => true;
  static handleActivation(callback: () => void) {
    requirePlatform('Notification.handleActivation', 'win32');
    desktop.clickOldNotice = callback;
  }
  show() {
    // A notice is recorded when it is shown, not when it is created.
    desktop.notices.push(this);
  }
}

export { safeStorage } from './safe-storage.ts';

export const screen = strict('screen', {
  getPrimaryDisplay() {
    requireReady('screen');
    return { workAreaSize: desktop.workAreaSize } as Electron.Display;
  },
} satisfies Partial<Electron.Screen>);

export const clipboard = strict('clipboard', {
  async writeText(text) {
    desktop.clipboard = text;
  },
} satisfies Partial<Electron.Clipboard>);

export const shell = strict('shell', {
  async openExternal(url) {
    // Longer than Windows accepts.
    if (process.platform === 'win32' && url.length > 2081) throw new Error('Failed to open: Invalid URL');
    if (!desktop.hasBrowser) throw new Error('Failed to open: no application is associated');
    desktop.opened.push(url);
  },
  async openPath(path) {
    // Failure is a returned message here, whereas `openExternal` rejects. Callers have to check
    // the result.
    if (!desktop.hasBrowser) return 'Failed to open path';
    // Keeps the file's content rather than its path, so a test can still read it after the program
    // has deleted the file.
    desktop.opened.push(readFileSync(path, 'utf8'));
    return '';
  },
} satisfies Partial<Electron.Shell>);

/** Only the browser itself may set these headers. */
const RESTRICTED_HEADERS = new Set([
  ...['content-length', 'host', 'trailer', 'te', 'upgrade', 'cookie2', 'keep-alive', 'transfer-encoding'],
]);
/**
 * Like the shell, keeps its own copy of each request until the answer. The caller's request object may be collected
 * meanwhile.
 */
const copies = new Set<Request>();
export const net = strict('net', {
  async fetch(input, options) {
    requireReady('net.fetch');
    const request = new Request(input, options);
    copies.add(request);
    // `Headers` gives its names in lower case, so `Host` is found as `host`.
    const refused = [...request.headers.keys()].find((name) => RESTRICTED_HEADERS.has(name));
    if (refused) throw new Error(`net::ERR_INVALID_ARGUMENT: ${refused}`);
    // A request's credentials default to `same-origin`, so a caller that wants no cookies sent
    // must say `omit`.
    if (request.credentials !== 'omit') request.headers.set('Cookie', 'kept=1');
    return fetch(request).catch((error) => {
      // An aborted request keeps the caller's own reason. Other failures get the shell's wording,
      // and a forbidden redirect is told apart by the cause that Node's `fetch` attaches.
      if (request.signal.aborted) throw request.signal.reason;
      const isRefused = error.cause?.message === 'unexpected redirect';
      throw new Error(
        isRefused ? "Attempted to redirect, but redirect policy was 'error'" : 'net::ERR_CONNECTION_REFUSED',
      );
    });
  },
} satisfies Partial<Electron.Net>);

/** The window is the first argument, unless the dialog belongs to none. */
const askForFiles = (...values: unknown[]) => {
  requireReady('dialog');
  // The options come last with or without a window, so counting from the end fits both forms.
  const options = values.at(-1) as Electron.OpenDialogOptions;
  const endings = options.filters?.flatMap(({ extensions }) => extensions) ?? [];
  // Extensions are written without a dot: `pdf` passes, `.pdf` and `*.pdf` throw, and a lone `*`
  // stands for all files.
  if (endings.some((ending) => /[.*]/.test(ending) && ending !== '*'))
    throw new Error(`No such files: ${endings}`);
  desktop.dialogs.push(options);
  return desktop.chosenFiles;
};
export const dialog = strict('dialog', {
  async showOpenDialog(...values: unknown[]) {
    const filePaths = askForFiles(...values);
    // An empty choice counts as cancelled, so a test cancels by leaving `chosenFiles` empty.
    return { canceled: filePaths.length === 0, filePaths };
  },
  async showSaveDialog(...values: unknown[]) {
    const [filePath = ''] = askForFiles(...values);
    return { canceled: filePath === '', filePath };
  },
  async showMessageBox(...values: unknown[]) {
    requireReady('dialog');
    desktop.questions.push(values.at(-1) as Electron.MessageBoxOptions);
    // The response is the index of the pressed button in the order the program listed them.
    return { response: desktop.chosenButton, checkboxChecked: false };
  },
  showErrorBox(title, content) {
    desktop.errors.push({ title, content });
  },
} satisfies Partial<Electron.Dialog>);

class PowerMonitor extends ShellEvents {
  /**
   * Subscribing is what needs readiness; the object itself is created as soon as the module loads.
   */
  override on(event: string, listener: () => void) {
    requireReady('powerMonitor');
    return super.on(event, listener);
  }
}
/** Shuts the computer down or logs the user off. The program ends at once unless it asks for time. */
export function shutDown(): void {
  if (process.platform === 'win32') {
    // `map` makes sure that each open window is asked; `some` would stop at the first one that
    // holds the session. One such window is enough to win time.
    const isHeld = openWindows().map((window) => window.ask('query-session-end', { reasons: ['shutdown'] }));
    // The session ends after the delay even if the program is still busy. `unref` keeps the timer
    // from holding the process open by itself.
    if (isHeld.includes(true)) setTimeout(endWindowsSession, WINDOWS_PATIENCE).unref();
    else endWindowsSession();
  } else if (!power.ask('shutdown')) application.exit();
}
/**
 * In milliseconds.
 */
const WINDOWS_PATIENCE = 5_000;
const openWindows = () => desktop.windows.filter((window) => !window.isDestroyed());

/** The process ends without waiting for work that these last handlers have started. */
function endWindowsSession(): void {
  // The windows are looked up again, because some may have closed while the session was held.
  for (const window of openWindows()) window.emit('session-end', { reasons: ['shutdown'] });
  application.exit();
}
const power = new PowerMonitor('resume', 'shutdown');
export const powerMonitor = strict('powerMonitor', power);

/** For tests that act as the user and the system, including a driver that has only the bundled program. */
export const electronDouble = { desktop, application, power, becomeReady, quit, shutDown };
Object.assign(globalThis, { electronDouble });
