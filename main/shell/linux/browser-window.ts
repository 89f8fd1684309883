import { readFile } from 'node:fs/promises';
import { UserError } from '../../../shared/user-error.ts';
import { waitAtMost } from '../../kit/waiting/wait-at-most.ts';
import type { DesktopWindow, Notices, PageFrame, WindowOptions } from '../desktop-shell.ts';
import { PAGE_HOST } from '../desktop-shell.ts';
import { pageLoaded, pageNotLoaded, windowClosed } from '../page-patience.ts';
import { createBrowserExtension } from './browser-extension.ts';
import { hasRoomInMemory } from './browser-folder.ts';
import { type BrowserOptions, hasPolicies, type LaunchedBrowser, launchBrowser } from './browser-launch.ts';
import { createBrowserNotices } from './browser-notices.ts';
import type { DevToolsSession } from './devtools-pipe.ts';
import { findChromium } from './find-chromium.ts';
import { prepareFrameProcesses } from './frame-processes.ts';
import { guardPage } from './page-guards.ts';
import { answerPageRequests, pageAddress } from './page-requests.ts';
import { openPageStorage } from './page-storage.ts';
import { deliveryExpression, transportScript } from './page-transport.ts';
import { createPageZoom } from './page-zoom.ts';

/** A browser that doesn't end within this time is killed. */
const CLOSE_TIMEOUT = 5_000;
/** More than a desktop's panel and the title bar take. */
const PANEL_HEIGHT = 100;

export type BrowserWindow = DesktopWindow & {
  /** Copies a text to the clipboard, which only a window can access. */
  copyText(text: string): Promise<void>;
  notices: Pick<Notices, 'show'>;
  /** Resolves when the browser has ended and its files are deleted. */
  ended: Promise<void>;
};

export async function openBrowserWindow(
  options: WindowOptions,
  { env, onDevToolsAddress }: Pick<BrowserOptions, 'env' | 'onDevToolsAddress'>,
): Promise<BrowserWindow> {
  const { title, background, developmentOrigin } = options;
  const storage = await openPageStorage(options.storageDirectory);
  const icon = `data:image/png;base64,${await readFile(options.icon, 'base64')}`;
  const emptyPage = `<title>${title}</title><link rel="icon" href="${icon}"><body style="background:${background}">`;
  const pipe = await launchPrivately({
    // Until a page has arrived, the browser names the window after this address, and on Wayland the taskbar always does.
    address: `data:${title}?,`,
    size: options.size,
    directory: options.storageDirectory,
    zoom: storage.zoom(),
    reachableHost: developmentOrigin && new URL(developmentOrigin).host,
    env,
    onStarted: options.onOpening,
    onDevToolsAddress,
  });
  const { browser, ended } = pipe;
  const { id: targetId, session } = pipe.page;
  session.send('Page.navigate', { url: `data:text/html,${encodeURIComponent(emptyPage)}` }).catch(() => {});
  if (env.WAYLAND_DISPLAY) fitSmallScreen(pipe, options.size).catch(() => {});
  const extension = createBrowserExtension(pipe);
  const frames = new Map<string, string>();
  let expected = '';

  const frame = (id: string): PageFrame => ({
    page: targetId,
    isTopFrame: id === targetId,
    address: frames.get(id),
  });

  const closed = Promise.race([
    browser.next('Target.targetDestroyed', (event) => event.targetId === targetId),
    ended,
  ]).then(async () => {
    frames.clear();
    browser.send('Browser.close').catch(() => {});
    await storage.flush();
    options.onClosed();
  });

  session.on('Page.javascriptDialogOpening', () => {
    // If the page refuses to close, it stays open and the browser's own question is suppressed.
    session.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
  });
  session.on('Inspector.targetCrashed', () => {
    session.send('Page.navigate', { url: expected }).catch(() => {});
  });
  closeOtherWindows(browser, targetId);

  const origins = [
    new URL(pageAddress(PAGE_HOST, '/')).origin,
    ...(developmentOrigin ? [developmentOrigin] : []),
  ];
  const guard = {
    // The development server reloads its page.
    source: `(${guardPage})(${developmentOrigin !== undefined});`,
    worldName: 'velmora-guard',
  };
  // The empty page answers these late, while its process starts. `load` waits for them.
  const prepared = Promise.all([
    browser.send('Target.setDiscoverTargets', { discover: true }),
    followFrames(session, frames),
    browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    session.send('Page.addScriptToEvaluateOnNewDocument', guard),
    prepareFrameProcesses(pipe, session, guard),
    storage.follow(session, origins),
  ]);
  prepared.catch(() => {});

  async function destroy() {
    browser.send('Browser.close').catch(() => {});
    if ((await waitAtMost(CLOSE_TIMEOUT, closed, 'late')) === 'late') pipe.process.kill('SIGKILL');
    await closed;
  }

  const loadPage: DesktopWindow['load'] = async (target, bridge) => {
    expected = new URL('path' in target ? pageAddress(PAGE_HOST, target.path) : target.developmentAddress)
      .href;
    const isReady = Promise.all([
      prepared,
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: transportScript(bridge, origins) }),
    ]);
    // If the window closes now, an earlier step fails first, and nothing would handle this rejection.
    isReady.catch(() => {});
    const isServing = answerPageRequests({
      ...options,
      session,
      frame,
      onCall: bridge.onCall,
      isExpected: (address) => address === expected,
      isReady,
      setZoom: createPageZoom(extension, storage),
    });
    // The page's scripts have run by then. Its load event would also wait for a letter opened meanwhile.
    const loaded = session.next('Page.domContentEventFired', () => frames.get(targetId) === expected);
    // The browser answers these in order. Sent together, they let the page's process start while its scripts are
    // still being added.
    const [{ errorText }] = await Promise.all([
      session.send('Page.navigate', { url: expected }),
      isServing,
      isReady,
    ]);
    if (errorText) throw pageNotLoaded(errorText);
    await loaded;
    // The history would lead back to the empty page with which the window opened.
    await session.send('Page.resetNavigationHistory').catch(() => {});
  };

  return {
    ended,
    notices: createBrowserNotices(extension, icon),
    page: () => (frames.has(targetId) ? frame(targetId) : undefined),

    load: (target, bridge) => pageLoaded(loadPage(target, bridge), closed),

    async reveal() {
      const { windowId, bounds } = await browser.send('Browser.getWindowForTarget', { targetId });
      if (bounds.windowState === 'minimized') {
        await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
      }
      await session.send('Page.bringToFront');
    },

    async close() {
      const refused = session.next('Page.javascriptDialogOpening', ({ type }) => type === 'beforeunload');
      session.send('Page.close').catch(() => {});
      return windowClosed({ refused, closed, destroy });
    },
    destroy,

    async send(channel, payload) {
      await session.send('Runtime.evaluate', { expression: deliveryExpression(channel, payload) });
    },

    async copyText(text) {
      const { result } = await session.send('Runtime.evaluate', {
        expression: `(${copyFromPage})(${JSON.stringify(text)})`,
        userGesture: true,
        returnByValue: true,
      });
      if (result.value !== true) throw new UserError('Не удалось скопировать текст в буфер обмена.');
    },
  };
}

/**
 * Opens a private window. If an administrator has forbidden them, an ordinary one is used, which records what is
 * typed into letters, so its files must be in memory.
 */
async function launchPrivately(options: BrowserOptions): ReturnType<typeof launchBrowser> {
  const { onDevToolsAddress } = options;
  const { promise: isKept, resolve: keep } = Promise.withResolvers<void>();
  const launched = launchBrowser({
    ...options,
    onDevToolsAddress: onDevToolsAddress && ((address) => void isKept.then(() => onDevToolsAddress(address))),
  });
  // Without administrators' rules, there is no need to wait for the browser to confirm that the window is private.
  const [browser, isRuled] = await Promise.all([launched, hasPolicies()]);
  const { isPrivate } = browser.page;
  if (!isRuled || (await isPrivate)) {
    // If the window turns out not to be private, it is closed before anything can be typed.
    isPrivate.then((is) => is || browser.process.kill('SIGKILL')).catch(() => {});
    keep();
    return browser;
  }
  browser.process.kill('SIGKILL');
  await browser.ended;
  if (await hasRoomInMemory(findChromium(options.env))) return launchBrowser({ ...options, inMemory: true });
  throw new UserError(
    'Администратор запретил браузеру приватные окна. Обычное окно оставило бы на диске тексты ваших писем, а в памяти для него нет места, поэтому программа не открылась.',
  );
}

/**
 * On Wayland the browser doesn't know how much room the desktop's panels take. On a small screen, KDE's would cover the
 * bottom of the window, with the button that sends a letter.
 */
async function fitSmallScreen({ browser, page }: LaunchedBrowser, { width, height }: WindowOptions['size']) {
  // The window itself has no size yet.
  const expression = `screen.height < ${height + PANEL_HEIGHT} || screen.width < ${width}`;
  const { result } = await page.session.send('Runtime.evaluate', { expression });
  if (!result.value) return;
  const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId: page.id });
  await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } });
}

/** Runs in the page. Unlike the usual clipboard functions, this needs neither the focus nor a permission. */
function copyFromPage(text: string): boolean {
  const fill = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    event.clipboardData?.setData('text/plain', text);
  };
  window.addEventListener('copy', fill, { capture: true, once: true });
  const done = document.execCommand('copy');
  window.removeEventListener('copy', fill, { capture: true });
  return done;
}

/** Keeps the present address of each of the page's frames in `frames`, by frame id. */
async function followFrames(session: DevToolsSession, frames: Map<string, string>): Promise<void> {
  session.on('Page.frameNavigated', ({ frame }) => frames.set(frame.id, frame.url));
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => frames.set(frameId, url));
  session.on('Page.frameDetached', ({ frameId }) => frames.delete(frameId));
  const [, { frameTree }] = await Promise.all([
    session.send('Page.enable'),
    session.send('Page.getFrameTree'),
  ]);
  // The page may have navigated before the answer arrived.
  if (!frames.has(frameTree.frame.id)) frames.set(frameTree.frame.id, frameTree.frame.url);
}

/** Closes all other windows of the browser at once. The program has only one. */
function closeOtherWindows(browser: DevToolsSession, targetId: string): void {
  browser.on('Target.targetCreated', ({ targetInfo }) => {
    const isWindow = targetInfo.type === 'page' || targetInfo.url.startsWith('devtools://');
    if (isWindow && targetInfo.targetId !== targetId) {
      browser.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {});
    }
  });
}
