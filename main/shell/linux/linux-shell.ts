import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { UserError } from '../../../shared/user-error.ts';
import { RESOURCES } from '../../kit/program-root.ts';
import { loadedOnce } from '../../kit/waiting/loaded-once.ts';
import type { DesktopShell, SecretStore, ShellEvents } from '../desktop-shell.ts';
import { type BrowserWindow, openBrowserWindow } from './browser-window.ts';
import { createDesktopBus, type DesktopBus } from './desktop-bus.ts';
import { followEnvironmentProxy } from './environment-proxy.ts';
import { showErrorWindow } from './error-window.ts';
import { createFileDialogs } from './file-dialogs.ts';
import { lockInstance } from './instance-lock.ts';
import { missingKeyring } from './missing-keyring.ts';
import { createNotices } from './notices.ts';
import { openAddress } from './open-address.ts';
import { userFolder } from './user-folder.ts';

const LOGINS = {
  name: 'org.freedesktop.login1',
  path: '/org/freedesktop/login1',
  interface: 'org.freedesktop.login1.Manager',
};
const ICON = join(RESOURCES, 'icon.png');
/** How long the browser may take to end after its window has closed. */
const BROWSER_PATIENCE = 3_000;
/** By then the window shows its first list. Asked at once, 4 of 80 windows could not be reached by the tests. */
const KEYRING_ASKED_AFTER = 1_000;

type Options = {
  env?: NodeJS.ProcessEnv;
  /** Called with the address at which other programs can inspect the window. Without it the window can't be inspected. */
  onDevToolsAddress?: (address: string) => void;
};

export function createLinuxShell({ env = process.env, onDevToolsAddress }: Options = {}): DesktopShell {
  const session = createDesktopBus('session', env);
  const system = createDesktopBus('system', env);
  const cleanUp: (() => unknown)[] = [
    () => session.close(),
    () => system.close(),
    followEnvironmentProxy(env),
  ];
  const notices = createNotices(session, { name: 'Velmora Mail', icon: ICON });
  const isGnomeOnWayland = env.WAYLAND_DISPLAY && /GNOME/.test(env.XDG_CURRENT_DESKTOP ?? '');
  let window: BrowserWindow | undefined;

  const startListening: { [Event in keyof ShellEvents]: (listener: ShellEvents[Event]) => () => void } = {
    quit: (listener) => onSignals(['SIGINT'], listener),
    sessionEnd: (listener) => onSignals(['SIGTERM', 'SIGHUP'], listener),
    activate: () => () => {},
    resume(listener) {
      // Without the system's login service, waking up is treated like any other pause.
      const stop = system
        .on(LOGINS, 'PrepareForSleep', (isFallingAsleep) => !isFallingAsleep && listener())
        .catch(() => {});
      return () => void stop.then((end) => end?.());
    },
  };

  return {
    platform: 'linux',
    isPackaged: false,
    dataRoot: async () => userFolder(env, 'XDG_CONFIG_HOME', '.config'),
    async lockInstance(directory, onSecondStart) {
      const lock = await lockInstance(directory, onSecondStart);
      if (lock) cleanUp.push(() => lock.close());
      return lock !== undefined;
    },
    async openWindow(options) {
      const opened = await openBrowserWindow(options, { env, onDevToolsAddress });
      cleanUp.push(() => Promise.race([opened.ended, delay(BROWSER_PATIENCE)]));
      window = opened;
      const asking = setTimeout(async () => {
        const advice = await missingKeyring(session);
        if (advice) console.error(`${options.title}: ${advice}`);
      }, KEYRING_ASKED_AFTER);
      cleanUp.unshift(() => clearTimeout(asking));
      return opened;
    },
    async createTray() {
      throw new Error('A tray icon is not offered here');
    },
    async showStandardMenu() {},
    async setIdentity() {},
    async showError(title, text) {
      const { promise: dismissed, resolve: dismiss } = Promise.withResolvers<void>();
      const stopListening = onSignals(['SIGINT', 'SIGTERM', 'SIGHUP'], dismiss);
      await showErrorWindow({ title, text, env, dismissed });
      stopListening();
    },
    on: (event, listener) => startListening[event](listener),
    async close() {
      for (const end of cleanUp) await end();
    },

    notices: {
      supported: notices.supported,
      async show(notice) {
        if (!window || !isGnomeOnWayland) return notices.show(notice);
        // Fails, for example, if an administrator has forbidden the browser's extensions.
        await window.notices.show(notice).catch(() => notices.show(notice));
      },
    },
    dialogs: createFileDialogs(session),
    clipboard: {
      async writeText(text) {
        if (!window) throw new UserError('Буфер обмена доступен, только пока открыто окно.');
        await window.copyText(text);
      },
    },
    secrets: createSecretStoreOnUse(session),
    openAddress: (address, options) => openAddress(address, env, options),
    fetch: (...request) => fetch(...request),
  };
}

/** The ciphers take a while to load, so the window opens first. */
function createSecretStoreOnUse(session: DesktopBus): SecretStore {
  const { get: store } = loadedOnce(async () => {
    const { createSecretStore } = await import('./secret-store.ts');
    return createSecretStore(session);
  });
  return {
    encrypt: async (content) => (await store()).encrypt(content),
    decrypt: async (sealed) => (await store()).decrypt(sealed),
    available: async () => (await store()).available(),
    backend: async () => (await store()).backend(),
    advice: () => missingKeyring(session),
  };
}

function onSignals(signals: NodeJS.Signals[], listener: () => void): () => void {
  for (const signal of signals) process.on(signal, listener);
  return () => {
    for (const signal of signals) process.off(signal, listener);
  };
}
