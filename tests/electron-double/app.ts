/*
 * Plays the part of Electron's `app` and `protocol` and keeps the program's life in two phases,
 * divided by `becomeReady`. Switches, paths and schemes can be set before it and throw afterwards;
 * metrics need it to have happened. The phase is kept in `desktop.isReady`, which the other
 * doubles read as well. At the end of the life, `quit` merely asks the program, while `exit`
 * destroys the windows and settles `desktop.exitCode`.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { desktop, requirePlatform, requireReady } from './desktop.ts';
import { ShellEvents, strict } from './strict.ts';

const ready = Promise.withResolvers<void>();
/**
 * The process id keeps test runs that go on side by side out of each other's data.
 */
const paths = new Map([['appData', join(tmpdir(), `velmora-app-data-${process.pid}`)]]);
let schemes: Electron.CustomScheme[] | undefined;
/**
 * Undefined until the program sets a menu; null means that it asked for none.
 */
let applicationMenu: Electron.Menu | null | undefined;

class App extends ShellEvents {
  constructor() {
    super(
      ...['before-quit', 'window-all-closed', 'activate', 'browser-window-focus'],
      ...['second-instance', 'quit', 'ready'],
    );
  }
  isPackaged = false;
  name = 'Velmora Mail';
  /** The name in the program's file, which no call changes. */
  productName = 'Velmora Mail';
  identity = '';
  readonly switches = new Map<string, string | undefined>();
  readonly commandLine = strict('app.commandLine', {
    appendSwitch: (name: string, value?: string) => {
      if (desktop.isReady) throw new Error('The browser has already read its switches');
      this.switches.set(name, value);
    },
    removeSwitch: (name: string) => {
      if (desktop.isReady) throw new Error('The browser has already read its switches');
      this.switches.delete(name);
    },
  });

  isReady = () => desktop.isReady;
  whenReady = () => ready.promise;
  getPath(name: string): string {
    // A path that was set wins. Otherwise `userData` follows the current `name`, so renaming the
    // program also moves its data, unless the path is set explicitly.
    const path =
      paths.get(name) ?? (name === 'userData' ? join(this.getPath('appData'), this.name) : undefined);
    if (path === undefined) throw new Error(`Failed to get '${name}' path`);
    return path;
  }
  setPath(name: string, path: string) {
    // The directory has to be created by the caller first, and the call must come before the
    // program is ready.
    if (!existsSync(path)) throw new Error(`Failed to set path: ${path} does not exist`);
    if (desktop.isReady) throw new Error(`The browser already keeps its data elsewhere than in ${path}`);
    paths.set(name, path);
  }
  /** Returns false also if the lock file can't be created. */
  requestSingleInstanceLock() {
    const directory = this.getPath('userData');
    try {
      // Writing fails if the data directory doesn't exist yet, so the program must create it
      // before it asks for the lock.
      writeFileSync(join(directory, 'lockfile'), '');
    } catch {
      return false;
    }
    return !desktop.lockedDirectories.has(directory);
  }
  /** Electron then also adds the program to the Start menu under the name in its file, because notifications need that. */
  setAppUserModelId(id: string) {
    requirePlatform('app.setAppUserModelId', 'win32');
    this.identity = id;
    const programs = join(this.getPath('appData'), 'Microsoft/Windows/Start Menu/Programs');
    mkdirSync(programs, { recursive: true });
    writeFileSync(join(programs, `${this.productName}.lnk`), id);
  }
  setToastActivatorCLSID(id: string) {
    requirePlatform('app.setToastActivatorCLSID', 'win32');
    // The braces are optional; between them stand groups of 8, 4, 4, 4 and 12 hexadecimal digits.
    if (!/^\{?[\dA-F]{8}(-[\dA-F]{4}){3}-[\dA-F]{12}\}?$/i.test(id)) throw new Error(`Invalid CLSID: ${id}`);
  }
  getAppMetrics() {
    requireReady('app.getAppMetrics');
    return [...desktop.memory].map(
      ([pid, workingSetSize]) =>
        ({
          pid,
          type: 'Tab',
          memory: { workingSetSize, peakWorkingSetSize: workingSetSize },
        }) as Electron.ProcessMetric,
    );
  }
  relaunch(_options?: Electron.RelaunchOptions) {
    desktop.isStartedAnew = true;
  }
  quit() {
    quit();
  }
  exit(code = 0) {
    // The windows are destroyed without a `close` event, so neither the program nor a page can
    // object. Handlers of `quit` run before the exit code is settled, and a second call can't
    // change that code.
    for (const window of desktop.windows) if (!window.isDestroyed()) window.destroy();
    this.emit('quit', {}, code);
    desktop.exitCode.resolve(code);
  }
}

/**
 * The doubles and the tests use this plain object; the program gets the strict `app` made from it.
 */
export const application = new App() satisfies Partial<Record<keyof Electron.App, unknown>>;
export const app = strict('app', application);

/** The `ready` event comes only after the program's start file has run. */
export function becomeReady(): void {
  if (schemes === undefined) throw new Error('The scheme of the page was not registered in time');
  // Set before the event, because handlers of `ready` already open windows and use other calls
  // that `requireReady` guards.
  desktop.isReady = true;
  application.emit('ready', {}, {});
  ready.resolve();
}

/** The user asks the program to quit: in its menu, in the Dock, or by ending the session. */
export function quit(): void {
  // The program has to hold `before-quit` back and end itself through `exit`. Letting the event
  // pass is an error here.
  if (!application.ask('before-quit')) throw new Error('The program leaves its end to the shell');
}

export const protocol = strict('protocol', {
  registerSchemesAsPrivileged(registered: Electron.CustomScheme[]) {
    if (desktop.isReady)
      throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready');
    if (schemes) throw new Error('The schemes can be registered only once');
    schemes = registered;
  },
} satisfies Partial<Electron.Protocol>);
/**
 * Answers false while nothing has been registered.
 */
export const isRegistered = (scheme: string) => schemes?.some((known) => known.scheme === scheme) ?? false;

export const menuBar = {
  get: () => applicationMenu,
  set(menu: Electron.Menu | null) {
    applicationMenu = menu;
  },
};
