import { execFileSync } from 'node:child_process';
import { readdir, readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { DesktopWindow, WindowOptions } from '../../main/shell/desktop-shell.ts';
import { launchBrowser } from '../../main/shell/linux/browser-launch.ts';
import { type BrowserWindow, openBrowserWindow } from '../../main/shell/linux/browser-window.ts';
import { startDesktopNotices } from '../desktop/desktop-notices.ts';
import { type DesktopSession, startDesktopSession } from '../desktop/desktop-session.ts';
import { AFTER_ALL_OPENED, testWindowContract } from '../desktop/shell-contract.ts';
import { startVirtualDisplay } from '../desktop/virtual-display.ts';
import { temporaryFolder } from '../owned-process.ts';
import { serveLocally } from '../serve-locally.ts';

const folder = temporaryFolder('window');
const answers = new Map<string, unknown>();
let display: Awaited<ReturnType<typeof startVirtualDisplay>>;
let session: DesktopSession;
let desktop: Awaited<ReturnType<typeof startDesktopNotices>>;
let window: BrowserWindow;

const press = (...keys: string[]) =>
  execFileSync('xdotool', ['key', ...keys], { env: { ...process.env, DISPLAY: display.name } });

/** Opens the real window with a page that also runs expressions from the test. */
async function openWindow(options: WindowOptions): Promise<DesktopWindow> {
  window = await openBrowserWindow(options, { env: { ...session.env, DISPLAY: display.name } });
  const load: DesktopWindow['load'] = (target, { script, values, onCall }) =>
    window.load(target, {
      script: `(transport, ...values) => { (${script})(transport, ...values); (${RUN_EXPRESSIONS})(transport); }`,
      values,
      async onCall(call) {
        if (!call.name.startsWith('answer-')) return onCall(call);
        answers.set(call.name, call.input);
      },
    });
  return { ...window, load };
}

/** Runs in the page. */
const RUN_EXPRESSIONS = `(transport) => transport.listen('run', async (text) => {
  const { name, expression } = JSON.parse(text);
  const value = await new Promise((resolve) => resolve((0, eval)(expression))).catch(String);
  transport.call(name, JSON.stringify(value ?? null));
})`;

async function inPage(expression: string): Promise<unknown> {
  const name = `answer-${Math.random()}`;
  await window.send('run', { name, expression });
  await vi.waitUntil(() => answers.has(name));
  return answers.get(name);
}

const { calls } = testWindowContract(async () => {
  display = await startVirtualDisplay();
  session = await startDesktopSession({ keyring: 'none' });
  desktop = await startDesktopNotices(session.env);
  return {
    folder: folder.path,
    openWindow,
    inPage,
    async pressKey() {
      // On a busy screen a key press can get lost, so it is repeated.
      await vi.waitUntil(
        () => {
          press('a');
          return inPage('navigator.userActivation.hasBeenActive');
        },
        { interval: 200 },
      );
    },
    async close() {
      await display.close();
      desktop.close();
      await session.close();
      await folder.remove();
    },
  };
});

test("a request from a letter's frame is recognised as such", async () => {
  await inPage(`mail.contentWindow.fetch('/call/sendMessage', { method: 'POST' }).then(String, String)`);
  expect(calls.findLast((call) => call.name === 'sendMessage')?.caller.isTopFrame).toBe(false);
});

test("workers, pictures and sockets of the page can't reach any address", async () => {
  const reached: string[] = [];
  const server = createServer((request, response) => {
    reached.push(String(request.url));
    response.end();
  });
  server.on('upgrade', (_, socket) => {
    reached.push('socket');
    socket.destroy();
  });
  await using outside = await serveLocally(server);
  const { port } = outside;
  const attempts = await inPage(`(async () => {
    const worker = new Worker(URL.createObjectURL(new Blob(["fetch('http://127.0.0.1:${port}/worker').then(() => postMessage('reached'), () => postMessage('refused'))"])));
    const event = (target) => new Promise((resolve) => {
      target.onerror = () => resolve('refused');
      target.onload = target.onopen = () => resolve('reached');
      target.onmessage = ({ data }) => resolve(data);
    });
    const image = new Image();
    image.src = 'http://127.0.0.1:${port}/image';
    return Promise.all([
      event(worker), event(image), event(new WebSocket('ws://127.0.0.1:${port}/')),
    ]);
  })()`);
  expect(attempts).toEqual(['refused', 'refused', 'refused']);
  expect(reached).toEqual([]);
});

test("links, keys and dropped files don't navigate the page away", async () => {
  const address = window.page()?.address;
  const windows = () =>
    execFileSync('xdotool', ['search', '--onlyvisible', '--class', 'velmora'], {
      env: { ...process.env, DISPLAY: display.name },
      encoding: 'utf8',
    });
  // xdotool fails if a window closes while the windows are counted.
  const before = await vi.waitFor(windows);
  // By default the browser would open a dropped file in a window of its own.
  const isDropTaken = `(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File([], 'Смета.pdf'));
    return field.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
  })()`;
  expect(await inPage(isDropTaken)).toBe(false);
  await inPage(`globalThis.mark = 'kept'`);
  for (const attempt of [
    `link.click()`,
    `link.target = '_blank', link.click()`,
    `link.dispatchEvent(new MouseEvent('click', { ctrlKey: true, bubbles: true, cancelable: true }))`,
    `void (location = URL.createObjectURL(new Blob(['x'], { type: 'text/html' })))`,
    `history.back()`,
    `mail.contentDocument.links[0].click()`,
  ]) {
    await inPage(attempt);
    await inPage(AFTER_ALL_OPENED);
  }
  await inPage(`void addEventListener('keydown', ({ key }) => { globalThis.lastKey = key; })`);
  press('ctrl+n', 'ctrl+t', 'ctrl+shift+n', 'F5', 'ctrl+u', 'ctrl+h', 'F12', 'alt+Left');
  await vi.waitUntil(
    () => {
      press('End');
      return inPage(`globalThis.lastKey === 'End'`);
    },
    { interval: 200 },
  );
  expect(await inPage('mark')).toBe('kept');
  expect(await inPage('mail.contentWindow.location.href')).toBe('about:srcdoc');
  expect(window.page()?.address).toBe(address);
  await expect.poll(windows).toBe(before);
});

test('a copied text is on the clipboard', async () => {
  await window.copyText('почта@пример.рф');
  press('ctrl+v');
  await vi.waitUntil(async () => (await inPage('field.value')) === 'почта@пример.рф');
});

test('the browser shows notices with mail text as it is, and reports one click', async () => {
  const onClick = vi.fn();
  await window.notices.show({ title: 'Анна', body: 'Старое письмо', onClick: vi.fn() });
  await window.notices.show({ title: "<i>Don't</i>", body: 'Счёт <b>& договор', onClick });
  await vi.waitUntil(() => desktop.shown.length === 2);
  expect(desktop.shown[1]).toEqual({ title: "<i>Don't</i>", body: 'Счёт &lt;b&gt;&amp; договор' });
  desktop.click();
  desktop.click();
  await vi.waitUntil(() => onClick.mock.calls.length > 0);
  await window.notices.show({ title: 'Анна', body: 'Новое письмо', onClick: vi.fn() });
  expect(onClick).toHaveBeenCalledTimes(1);
});

test('a page that crashes leaves no copy of its memory', async () => {
  const home = temporaryFolder('home');
  const { page, browser, ended } = await launchBrowser({
    env: { ...process.env, DISPLAY: display.name, HOME: home.path, XDG_CONFIG_HOME: undefined },
    address: 'data:text/html,Письмо',
    size: { width: 400, height: 300 },
    directory: join(home.path, 'window'),
  });
  await page.session.send('Inspector.enable');
  const crashed = page.session.next('Inspector.targetCrashed');
  page.session.send('Page.crash').catch(() => {});
  await crashed;
  browser.send('Browser.close').catch(() => {});
  await ended;
  const files = await readdir(home.path, { recursive: true });
  expect(files.filter((name) => name.endsWith('.dmp'))).toEqual([]);
  await home.remove();
});

test('text typed into the page is not stored in any file', async () => {
  await inPage(`field.value = 'СекретноеПисьмо', field.focus()`);
  // A browser that stores typed text does so after a few seconds, without any event.
  await pause(5000);
  const files = await readdir(folder.path, { recursive: true, withFileTypes: true });
  const contents = await Promise.all(
    files
      .filter((file) => file.isFile())
      .map((file) => readFile(join(file.parentPath, file.name)).catch(() => Buffer.alloc(0))),
  );
  const text = 'СекретноеПисьмо';
  const found = contents.filter(
    (bytes) => bytes.includes(text) || bytes.includes(Buffer.from(text, 'utf16le')),
  );
  expect(found).toEqual([]);
});
