import { execFileSync } from 'node:child_process';
import { readdir, readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { PageBridge, PageCall, WindowOptions } from '../../main/shell/desktop-shell.ts';
import { launchBrowser } from '../../main/shell/linux/browser-launch.ts';
import { type BrowserWindow, openBrowserWindow } from '../../main/shell/linux/browser-window.ts';
import { temporaryFolder } from '../owned-process.ts';
import { startVirtualDisplay } from '../virtual-display.ts';

const PAGE = `<!doctype html><title>Почта</title>
<input id="field" autofocus><a id="link" href="https://example.com/">Ссылка</a>
<iframe id="mail" sandbox="allow-same-origin" srcdoc="<a href='https://example.com/'>Письмо</a>"></iframe>`;

const folder = temporaryFolder('window');
const calls: PageCall[] = [];
let display: Awaited<ReturnType<typeof startVirtualDisplay>>;
let window: BrowserWindow;
const onClosed = vi.fn();

/** Runs an expression in the page, as its own script would, and gives its value. */
async function inPage(expression: string): Promise<unknown> {
  const name = `answer-${Math.random()}`;
  await window.send('run', { name, expression });
  await vi.waitUntil(() => calls.some((call) => call.name === name));
  return calls.find((call) => call.name === name)?.input;
}

const options = (): WindowOptions => ({
  title: 'Velmora Mail',
  icon: '',
  size: { width: 1200, height: 800 },
  minimumSize: { width: 600, height: 400 },
  background: '#f2f5fa',
  storageDirectory: folder.path,
  pageFiles: async ({ host, path }) => ({
    status: host === 'app' && path === '/index.html' ? 200 : 404,
    headers: { 'Content-Type': 'text/html; charset=utf-8' },
    body: Buffer.from(PAGE),
  }),
  framePath: '/letter.html',
  onClosed,
});

const bridge: PageBridge = {
  script: `(transport) => {
    const call = async (name, input) => JSON.parse((await transport.call(name, JSON.stringify(input))) ?? 'null');
    window.transport = { ...transport, call };
    transport.listen('run', async (text) => {
      const { name, expression } = JSON.parse(text);
      const value = await Promise.resolve().then(() => (0, eval)(expression)).catch(String);
      call(name, value ?? null);
    });
  }`,
  values: [],
  async onCall(call) {
    calls.push(call);
    if (call.name === 'large') return 'я'.repeat(10_000_000);
    if (call.name === 'unknown') throw new Error('No such operation');
    return call.input;
  },
};

async function open() {
  window = await openBrowserWindow(options(), { env: { ...process.env, DISPLAY: display.name } });
  await window.load({ path: '/index.html' }, bridge);
}

beforeAll(async () => {
  display = await startVirtualDisplay();
  await open();
});
afterAll(async () => {
  await window.destroy();
  await display.close();
  await folder.remove();
});

test('a call carries its input, its answer and the frame it came from', async () => {
  expect(await inPage(`transport.call('echo', { text: 'Привет' })`)).toEqual({ text: 'Привет' });
  expect(calls.at(-2)?.caller).toEqual(window.page());
  expect(window.page()).toMatchObject({ isTopFrame: true, address: expect.stringMatching(/\/index\.html$/) });
  expect(await inPage(`transport.call('large').then((text) => text.length)`)).toBe(10_000_000);
  expect(await inPage(`transport.call('unknown')`)).toContain('No such operation');

  // What is in a letter can only ask for an address, but even that is known to come from its frame.
  await inPage(`mail.contentWindow.fetch('/call/echo', { method: 'POST' }).then(String, String)`);
  expect(calls.findLast((call) => call.name === 'echo')?.caller.isTopFrame).toBe(false);
});

test('the page reaches no address outside the program', async () => {
  const reached: string[] = [];
  const server = createServer((request, response) => {
    reached.push(String(request.url));
    response.end();
  }).listen(0, '127.0.0.1');
  server.on('upgrade', (_, socket) => {
    reached.push('socket');
    socket.destroy();
  });
  await vi.waitUntil(() => server.listening);
  const { port } = server.address() as { port: number };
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
      fetch('http://127.0.0.1:${port}/fetch').then(() => 'reached', () => 'refused'),
      event(worker), event(image), event(new WebSocket('ws://127.0.0.1:${port}/')),
    ]);
  })()`);
  expect(attempts).toEqual(['refused', 'refused', 'refused', 'refused']);
  expect(reached).toEqual([]);
  server.close();
});

test('the page opens no window and stays at its address', async () => {
  const address = window.page()?.address;
  const windows = () =>
    execFileSync('xdotool', ['search', '--onlyvisible', '--class', 'velmora'], {
      env: { ...process.env, DISPLAY: display.name },
      encoding: 'utf8',
    });
  const before = windows();
  // The browser would open it in a window of its own.
  const isDropTaken = `(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File([], 'Смета.pdf'));
    return field.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
  })()`;
  expect(await inPage(isDropTaken)).toBe(false);
  await inPage(`globalThis.mark = 'kept'`);
  for (const attempt of [
    `String(open('https://example.com/'))`,
    `link.click()`,
    `link.target = '_blank', link.click()`,
    `link.dispatchEvent(new MouseEvent('click', { ctrlKey: true, bubbles: true, cancelable: true }))`,
    `void (location = 'https://example.com/')`,
    `void (location = 'about:blank')`,
    `void (location = URL.createObjectURL(new Blob(['x'], { type: 'text/html' })))`,
    `location.reload()`,
    `history.back()`,
    `mail.contentDocument.links[0].click()`,
  ]) {
    await inPage(attempt);
    // The browser works off what is to be opened in turn, so this frame comes after whatever the attempt led to.
    await inPage(`new Promise((loaded) => {
      const frame = document.createElement('iframe');
      frame.srcdoc = 'x';
      frame.onload = () => loaded(frame.remove());
      document.body.append(frame);
    })`);
  }
  await inPage(`void addEventListener('keydown', ({ key }) => { globalThis.lastKey = key; })`);
  for (const key of ['ctrl+n', 'ctrl+t', 'ctrl+shift+n', 'F5', 'ctrl+u', 'ctrl+h', 'F12', 'alt+Left']) {
    execFileSync('xdotool', ['key', key], { env: { ...process.env, DISPLAY: display.name } });
  }
  await vi.waitUntil(
    () => {
      execFileSync('xdotool', ['key', 'End'], { env: { ...process.env, DISPLAY: display.name } });
      return inPage(`globalThis.lastKey === 'End'`);
    },
    { interval: 200 },
  );
  expect(await inPage('mark')).toBe('kept');
  expect(await inPage('mail.contentWindow.location.href')).toBe('about:srcdoc');
  expect(window.page()?.address).toBe(address);
  await expect.poll(windows).toBe(before);
});

test('the page has no permissions', async () => {
  const states = await inPage(`Promise.all(['geolocation', 'notifications', 'camera', 'clipboard-read']
    .map(async (name) => (await navigator.permissions.query({ name })).state))`);
  expect(states).toEqual(['denied', 'denied', 'denied', 'denied']);
});

test('a copied text is on the clipboard', async () => {
  await window.copyText('почта@пример.рф');
  execFileSync('xdotool', ['key', 'ctrl+v'], { env: { ...process.env, DISPLAY: display.name } });
  await vi.waitUntil(async () => (await inPage('field.value')) === 'почта@пример.рф');
});

test('the zoom changes the page as a whole and outlives the window, as what the page stores does', async () => {
  const width = Number(await inPage('innerWidth'));
  await inPage(`localStorage.setItem('pane', '320'), transport.setZoom(1.25)`);
  await vi.waitUntil(async () => (await inPage('innerWidth')) === width / 1.25);
  await window.close();
  expect(onClosed).toHaveBeenCalledTimes(1);
  expect(window.page()).toBeUndefined();
  await open();
  expect(await inPage('[innerWidth, localStorage.pane]')).toEqual([width / 1.25, '320']);
});

test('a page that refuses to be left keeps its window', async () => {
  await window.reveal();
  // Only a page that was used may hold its window, and a busy screen can lose a key.
  await vi.waitUntil(
    () => {
      execFileSync('xdotool', ['key', 'a'], { env: { ...process.env, DISPLAY: display.name } });
      return inPage('navigator.userActivation.hasBeenActive');
    },
    { interval: 200 },
  );
  await inPage(`void (onbeforeunload = (event) => event.preventDefault())`);
  expect(await window.close()).toBe(false);
  expect(await inPage(`void (onbeforeunload = null)`)).toBeNull();
  expect(await window.close()).toBe(true);
  await open();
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

test('nothing that is typed into the page lies in a file', async () => {
  await inPage(`field.value = 'СекретноеПисьмо', field.focus()`);
  // A browser that keeps what is typed writes it down after a few seconds, and tells nobody.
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
