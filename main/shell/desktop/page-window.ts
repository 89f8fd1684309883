import {
  BrowserWindow,
  type BrowserWindowConstructorOptions,
  type Session,
  screen,
  type WebPreferences,
} from 'electron';
import type { DesktopWindow, WindowOptions } from '../desktop-shell.ts';
import { pageLoaded, pageNotLoaded, windowClosed } from '../page-patience.ts';
import { limitFrameMemory } from './frame-memory.ts';
import { pageAddress } from './page-addresses.ts';
import { answerPage, describeFrame } from './page-calls.ts';
import { EVENT_CHANNEL } from './page-channels.ts';
import { guardPage } from './page-guards.ts';
import { closePageSession, openPageSession } from './page-session.ts';
import { offerTextMenu } from './text-menu.ts';

export type PageWindow = DesktopWindow & {
  /** Electron's window; undefined after it has closed. */
  native(): BrowserWindow | undefined;
};

/** Opens the window, hidden and empty. */
export function openPageWindow(
  options: WindowOptions,
  { preload, opened }: { preload: string; opened: (window: BrowserWindow) => void },
): PageWindow {
  const pages = openPageSession(options);
  const window = new BrowserWindow({
    ...appearance(options),
    webPreferences: pagePreferences(preload, pages),
  });
  // Kept in a variable, because a closed window no longer has it.
  const contents = window.webContents;
  let isLeaving = false;

  if (process.platform !== 'darwin') window.removeMenu();
  guardPage(contents, options);
  offerTextMenu(window);
  opened(window);
  const stopLimiting = limitFrameMemory(contents);

  window.on('page-title-updated', (event) => event.preventDefault());
  window.on('close', (event) => {
    if (!options.hidesOnClose || isLeaving) return;
    event.preventDefault();
    hide();
  });
  const closed = new Promise<void>((resolve) => {
    window.on('closed', () => {
      stopLimiting();
      closePageSession(pages);
      options.onClosed();
      resolve();
    });
  });

  function hide() {
    // Hiding a full-screen window would leave an empty screen on macOS.
    if (!window.isFullScreen()) return window.hide();
    window.once('leave-full-screen', () => window.hide());
    window.setFullScreen(false);
  }

  async function destroy() {
    if (!window.isDestroyed()) window.destroy();
    await closed;
  }

  return {
    native: () => (window.isDestroyed() ? undefined : window),
    page: () => (contents.isDestroyed() ? undefined : describeFrame(contents, contents.mainFrame)),

    async load(target, bridge) {
      const address = 'path' in target ? pageAddress(target.path) : target.developmentAddress;
      answerPage(contents, bridge);
      let isLoaded = false;
      // The page's scripts have run by then. `loadURL` would also wait for a letter opened meanwhile.
      const loaded = new Promise<void>((resolve) => {
        contents.on('dom-ready', () => {
          // It may also be the browser's error page.
          if (contents.mainFrame.url !== new URL(address).href) return;
          isLoaded = true;
          resolve();
        });
      });
      contents.on('render-process-gone', () => {
        // A page that crashes while loading would crash again.
        if (!isLoaded) return;
        isLoaded = false;
        // Electron is still cleaning up the old process.
        setImmediate(() => {
          if (!contents.isDestroyed()) contents.loadURL(address).catch(() => {});
        });
      });
      // Without its bridge, the page would load as a demo.
      const unbridged = new Promise<never>((_, reject) => {
        contents.once('preload-error', (_event, _path, { message }) => reject(pageNotLoaded(message)));
      });
      const loading = contents.loadURL(address).catch((error) => {
        throw pageNotLoaded(error.code ?? error.message);
      });
      await pageLoaded(Promise.race([loaded, loading, unbridged]), closed);
    },

    async reveal() {
      if (window.isMinimized()) window.restore();
      window.show();
      window.focus();
    },

    async close() {
      if (window.isDestroyed()) return true;
      const { promise: refused, resolve: refuse } = Promise.withResolvers<void>();
      contents.once('will-prevent-unload', () => refuse());
      isLeaving = true;
      window.close();
      const isClosed = await windowClosed({ refused, closed, destroy });
      isLeaving = false;
      return isClosed;
    },
    destroy,

    async send(channel, payload) {
      contents.send(EVENT_CHANNEL, channel, JSON.stringify(payload));
    },
  };
}

function appearance(options: WindowOptions): BrowserWindowConstructorOptions {
  const { title, icon, size, minimumSize, background, overlayButtons } = options;
  // On small screens, a larger window would have its buttons outside the screen.
  const { width, height } = screen.getPrimaryDisplay().workAreaSize;
  return {
    title,
    icon,
    backgroundColor: background,
    show: false,
    autoHideMenuBar: true,
    width: Math.min(size.width, width),
    height: Math.min(size.height, height),
    minWidth: Math.min(minimumSize.width, width),
    minHeight: Math.min(minimumSize.height, height),
    ...(overlayButtons && {
      titleBarStyle: 'hidden',
      titleBarOverlay: {
        height: overlayButtons.height,
        color: overlayButtons.background,
        symbolColor: overlayButtons.symbols,
      },
    }),
  };
}

/** Sets even the options that are Electron's defaults, because the page's security depends on them. */
function pagePreferences(preload: string, pages: Session): WebPreferences {
  return {
    preload,
    session: pages,
    sandbox: true,
    contextIsolation: true,
    nodeIntegration: false,
    webSecurity: true,
    allowRunningInsecureContent: false,
    webviewTag: false,
    navigateOnDragDrop: false,
    spellcheck: true,
  };
}
