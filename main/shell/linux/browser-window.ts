import { UserError } from '../../../shared/user-error.ts';
import { within } from '../../kit/within.ts';
import type { DesktopWindow, PageFrame, WindowOptions } from '../desktop-shell.ts';
import { PAGE_HOST } from '../desktop-shell.ts';
import { pageLoaded, pageNotLoaded, windowClosed } from '../page-patience.ts';
import { type BrowserOptions, hasPolicies, hasRoomInMemory, launchBrowser } from './browser-launch.ts';
import type { DevToolsSession } from './devtools-pipe.ts';
import { prepareFrameProcesses } from './frame-processes.ts';
import { guardPage } from './page-guards.ts';
import { answerPageRequests, pageAddress } from './page-requests.ts';
import { openPageStorage } from './page-storage.ts';
import { deliveryExpression, transportScript } from './page-transport.ts';
import { createPageZoom } from './page-zoom.ts';

/** A browser that does not end in this time is ended. */
const CLOSE_TIMEOUT = 5_000;

export type BrowserWindow = DesktopWindow & {
  /** Puts a text on the clipboard, which only a window can reach. */
  copyText(text: string): Promise<void>;
  /** Settles when the browser is gone with all its files. */
  ended: Promise<void>;
};

export async function openBrowserWindow(
  options: WindowOptions,
  { env, onDevToolsAddress }: Pick<BrowserOptions, 'env' | 'onDevToolsAddress'>,
): Promise<BrowserWindow> {
  const { title, background, developmentOrigin } = options;
  const storage = await openPageStorage(options.storageDirectory);
  const blank = `<title>${title}</title><body style="background:${background}">`;
  const pipe = await launchPrivately({
    address: `data:text/html,${encodeURIComponent(blank)}`,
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
    // A page that refuses to be left stays, and the user is not asked in the browser's words.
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
    // A development server reloads the page itself.
    source: `(${guardPage})(${developmentOrigin !== undefined});`,
    worldName: 'velmora-guard',
  };
  // The process of the empty page answers these late, while it starts. `load` waits for them.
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
    if ((await within(CLOSE_TIMEOUT, closed, 'late')) === 'late') pipe.process.kill('SIGKILL');
    await closed;
  }

  const loadPage: DesktopWindow['load'] = async (target, bridge) => {
    expected = new URL('path' in target ? pageAddress(PAGE_HOST, target.path) : target.developmentAddress)
      .href;
    const isReady = Promise.all([
      prepared,
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: transportScript(bridge, origins) }),
    ]);
    // A window that closes now also fails the step before this is waited for.
    isReady.catch(() => {});
    const isServing = answerPageRequests({
      ...options,
      session,
      frame,
      onCall: bridge.onCall,
      isExpected: (address) => address === expected,
      isReady,
      setZoom: createPageZoom(pipe, storage),
    });
    const loaded = session.next('Page.loadEventFired', () => frames.get(targetId) === expected);
    // The browser answers these in turn. It already starts the page's own process while the scripts for it are
    // still being put in place.
    const [{ errorText }] = await Promise.all([
      session.send('Page.navigate', { url: expected }),
      isServing,
      isReady,
    ]);
    if (errorText) throw pageNotLoaded(errorText);
    await loaded;
    // The way back would lead to the empty page that opened the window.
    await session.send('Page.resetNavigationHistory').catch(() => {});
  };

  return {
    ended,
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
 * An administrator can forbid private windows. An ordinary one writes down what is typed into a letter, so its files must
 * not lie on a disk.
 */
async function launchPrivately(options: BrowserOptions): ReturnType<typeof launchBrowser> {
  const { onDevToolsAddress } = options;
  const { promise: isKept, resolve: keep } = Promise.withResolvers<void>();
  const launched = launchBrowser({
    ...options,
    onDevToolsAddress: onDevToolsAddress && ((address) => void isKept.then(() => onDevToolsAddress(address))),
  });
  // Where there are no rules, nobody waits for the browser to say that it keeps to none.
  const [browser, isRuled] = await Promise.all([launched, hasPolicies()]);
  const { isPrivate } = browser.page;
  if (!isRuled || (await isPrivate)) {
    // Nothing has been typed yet, should it turn out to be an ordinary window all the same.
    isPrivate.then((is) => is || browser.process.kill('SIGKILL')).catch(() => {});
    keep();
    return browser;
  }
  browser.process.kill('SIGKILL');
  await browser.ended;
  if (await hasRoomInMemory()) return launchBrowser({ ...options, inMemory: true });
  throw new UserError(
    'Администратор запретил браузеру приватные окна. Обычное окно оставило бы на диске тексты ваших писем, а в памяти (/dev/shm) для него нет места, поэтому программа не открылась.',
  );
}

/** Needs neither the focus nor a permission, unlike the clipboard that pages are offered. */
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

/** Keeps in `frames` the address that every frame of the page shows now, by the frame's id. */
async function followFrames(session: DevToolsSession, frames: Map<string, string>): Promise<void> {
  session.on('Page.frameNavigated', ({ frame }) => frames.set(frame.id, frame.url));
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => frames.set(frameId, url));
  session.on('Page.frameDetached', ({ frameId }) => frames.delete(frameId));
  const [, { frameTree }] = await Promise.all([
    session.send('Page.enable'),
    session.send('Page.getFrameTree'),
  ]);
  // The page may have moved on while the answer was on its way.
  if (!frames.has(frameTree.frame.id)) frames.set(frameTree.frame.id, frameTree.frame.url);
}

/** The program has one window. Whatever the browser opens beside it is closed before it can do anything. */
function closeOtherWindows(browser: DevToolsSession, targetId: string): void {
  browser.on('Target.targetCreated', ({ targetInfo }) => {
    const isWindow = targetInfo.type === 'page' || targetInfo.url.startsWith('devtools://');
    if (isWindow && targetInfo.targetId !== targetId) {
      browser.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {});
    }
  });
}
