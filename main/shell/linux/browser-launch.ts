import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { UserError } from '../../../shared/user-error.ts';
import { profileUnusable } from '../desktop-failures.ts';
import { createBrowserFolder } from './browser-folder.ts';
import { type DevToolsPipe, type DevToolsSession, startBrowser } from './devtools-pipe.ts';
import { findChromium } from './find-chromium.ts';
import { isSnap, keepTemporaryFolder } from './snap.ts';

export type BrowserOptions = {
  env: NodeJS.ProcessEnv;
  /** The address to show at once, in a window without tabs and address bar. */
  address: string;
  size: { width: number; height: number };
  /** The directory for the browser's files while it runs. */
  directory: string;
  zoom?: number;
  /** A host that the page may reach; all others are blocked by a proxy that doesn't exist. */
  reachableHost?: string | undefined;
  onStarted?: (() => void) | undefined;
  /** Keeps the browser's files in memory, for a browser that records what its window shows. */
  inMemory?: boolean;
  /** Called with the address at which other programs can inspect the window. Without it the window can't be inspected. */
  onDevToolsAddress?: ((address: string) => void) | undefined;
};

/** The permissions that a page could ask the user for. All are refused without asking. */
const PERMISSIONS = [
  'ar',
  'bluetooth_guard',
  'bluetooth_scanning',
  'clipboard',
  'file_system_read_guard',
  'file_system_write_guard',
  'geolocation',
  'hid_guard',
  'idle_detection',
  'local_fonts',
  'local_network',
  'local_network_access',
  'loopback_network',
  'media_stream_camera',
  'media_stream_mic',
  'midi_sysex',
  'notifications',
  'payment_handler',
  'popups',
  'sensors',
  'serial_guard',
  'usb_guard',
  'vr',
  'window_placement',
];
const BLOCK = 2;

const UNUSED_FEATURES = [
  'MediaRouter',
  'OptimizationHints',
  // Starts a second page process in advance, which is never needed.
  'SpareRendererForSitePerProcess',
  // Moves the page from the empty window's process into a new one. Frames request their own processes themselves.
  'SitePerProcess',
];

/** Long enough to read the browser from a slow disk. */
const START_TIMEOUT = 60_000;

export type LaunchedBrowser = DevToolsPipe & {
  /** The folder of its files. A browser that is a snap can read hardly any other. */
  folder: string;
  page: {
    id: string;
    session: DevToolsSession;
    /** Resolves when the browser has started completely. */
    isPrivate: Promise<boolean>;
  };
};

/** Opens a window of the installed browser, which stores nothing on disk and reaches no network. */
export async function launchBrowser(
  options: BrowserOptions,
  startTimeout = START_TIMEOUT,
): Promise<LaunchedBrowser> {
  if (!options.env.DISPLAY && !options.env.WAYLAND_DISPLAY) {
    throw new UserError(
      'Нет графического экрана, поэтому окно не открыть. Попробовать программу без экрана: npm run sandbox.',
    );
  }
  const path = findChromium(options.env);
  const { folder, isInMemory } = await createBrowserFolder({ ...options, browser: path });
  await writePreferences(folder, options.zoom ?? 1).catch((cause: unknown) => {
    throw profileUnusable(folder, cause);
  });
  const env = {
    ...options.env,
    // On a full disk, the browser would end because it can't write its temporary files.
    ...(isInMemory && { TMPDIR: folder }),
    ...(isSnap(path) && (await keepTemporaryFolder(folder))),
    // In this mode the browser takes the language of its own texts, such as the format of date fields, only from the
    // environment.
    LANGUAGE: 'ru',
    // Prevents crash reports, which can't be written there. They contain the page's memory, with the open letter, and
    // would stay in the user's own browser folder. The browser's switches against crash reports don't prevent this, or
    // break the browser.
    BREAKPAD_DUMP_LOCATION: '/proc',
  };
  const browser = startBrowser(path, browserArguments(folder, options), env);
  options.onStarted?.();
  const lastWords = listenToErrors(browser, options.onDevToolsAddress);
  browser.process.once('exit', (code, signal) => {
    const reason = signal ?? code;
    // The window disappears without a word, and the program ends with it.
    if (reason && !browser.process.killed) console.error(`The browser has ended: ${reason}. ${lastWords()}`);
  });
  const ended = browser.ended
    .then(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }))
    .catch(() => {});
  try {
    const late = delay(startTimeout, undefined, { ref: false }).then(() => {
      throw new Error('The browser does not answer');
    });
    const page = await Promise.race([attachToPage(browser), late]);
    return { ...browser, folder, page, ended };
  } catch (cause) {
    browser.process.kill('SIGKILL');
    throw new UserError(`Не удалось открыть окно браузера. ${lastWords()}`.trim(), { cause });
  }
}

/** Connects before the browser is ready, so that its first answer already includes the page. */
export async function attachToPage({ browser, session }: DevToolsPipe): Promise<LaunchedBrowser['page']> {
  const attached = browser.next('Target.attachedToTarget');
  await browser.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter: [{ type: 'page' }],
  });
  const contexts = browser.send('Target.getBrowserContexts');
  const { sessionId, targetInfo } = await attached;
  const isPrivate = contexts.then(
    ({ defaultBrowserContextId }) => targetInfo.browserContextId !== defaultBrowserContextId,
  );
  isPrivate.catch(() => {});
  return { id: targetInfo.targetId, session: session(sessionId), isPrivate };
}

function browserArguments(folder: string, options: BrowserOptions): string[] {
  const { size, reachableHost, onDevToolsAddress, address } = options;
  return [
    '--remote-debugging-pipe',
    ...(onDevToolsAddress ? ['--remote-debugging-port=0'] : []),
    `--user-data-dir=${folder}`,
    // An ordinary window would write what is typed into a letter to its session files, unencrypted.
    '--incognito',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-breakpad',
    `--disable-features=${UNUSED_FEATURES.join()}`,
    // Runs the network service in the browser's process. A separate one would start too late for the page's first request.
    '--enable-features=NetworkServiceInProcess2',
    // The program answers the page's requests itself. All other connections, such as WebSockets, fail at this proxy.
    '--proxy-server=http://0.0.0.0:9',
    `--proxy-bypass-list=${['<-loopback>', ...(reachableHost ? [reachableHost] : [])].join(';')}`,
    // All windows share the graphics process, so a letter full of shadows would block them for seconds.
    '--disable-gpu-rasterization',
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
    '--enable-unsafe-extension-debugging',
    // As root, the browser doesn't start with its sandbox, and shows a warning above the page without `--test-type`.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    '--class=velmora-mail',
    '--password-store=basic',
    `--window-size=${size.width},${size.height}`,
    `--app=${address}`,
  ];
}

/** The directories for administrators' rules for the installed browser. */
const POLICIES = ['/etc/chromium', '/etc/chromium-browser', '/etc/opt/chrome'].map((path) =>
  join(path, 'policies'),
);

export async function hasPolicies(): Promise<boolean> {
  const lists = await Promise.all(
    POLICIES.map((path) => readdir(path, { recursive: true, withFileTypes: true }).catch(() => [])),
  );
  return lists.flat().some((entry) => !entry.isDirectory());
}

async function writePreferences(folder: string, zoom: number): Promise<void> {
  await mkdir(join(folder, 'Default'));
  // Zoom levels are steps of 20 percent on a logarithmic scale.
  const preferences = {
    browser: { custom_chrome_frame: false },
    // With GNOME's light style, the buttons would be dark on the dark title bar of a private window.
    extensions: { theme: { system_theme: 0 } },
    translate: { enabled: false },
    // An ordinary window would offer to save the passwords of mailboxes.
    credentials_enable_service: false,
    autofill: { profile_enabled: false, credit_card_enabled: false },
    profile: {
      default_content_setting_values: Object.fromEntries(PERMISSIONS.map((name) => [name, BLOCK])),
    },
    partition: { default_zoom_level: { x: Math.log(zoom) / Math.log(1.2) } },
  };
  await writeFile(join(folder, 'Default', 'Preferences'), JSON.stringify(preferences));
}

/** Returns a function that returns the last line of the browser's error output. */
function listenToErrors({ process }: DevToolsPipe, onDevToolsAddress?: (address: string) => void) {
  let text = '';
  process.stderr?.on('data', (data: Buffer) => {
    text = (text + data).slice(-4000);
    const address = /DevTools listening on (ws:\S+)\s/.exec(text)?.[1];
    if (address && onDevToolsAddress) {
      onDevToolsAddress(address);
      text = '';
    }
  });
  return () => text.trim().split('\n').at(-1) ?? '';
}
