import { createServer } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { pageBridge } from '../../main/bridge/page-script.ts';
import { RESOURCES } from '../../main/kit/program-root.ts';
import type { DesktopWindow, PageCall, WindowOptions } from '../../main/shell/desktop-shell.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { CONTENT_POLICY } from '../../tools/page-build/content-policy.ts';
import { serveLocally } from '../serve-locally.ts';

/** A desktop with a user. */
export type TestedDesktop = {
  /** The folder in which windows keep their pages' storage. */
  folder: string;
  openWindow(options: WindowOptions): Promise<DesktopWindow>;
  /** Runs an expression as a script in the page of the newest window and returns its value. */
  inPage(expression: string): Promise<unknown>;
  /** Presses a key in the page, because only a page that was used may prevent leaving it. */
  pressKey(): Promise<void>;
  close(): Promise<void>;
};

const FRAMES = CONTENT_POLICY.split('; ').find((rule) => rule.startsWith('frame-src'));
const FRAME = `<!doctype html><script>parent.postMessage(location.href, '*')</script>`;
const FILES: Record<string, string> = {
  '/index.html': `<!doctype html><meta http-equiv="Content-Security-Policy" content="${FRAMES}"><title>Почта</title>
    <img src="/late.png" alt=""><input id="field" autofocus><a id="link" href="https://example.com/">Ссылка</a>
    <iframe id="mail" sandbox="allow-same-origin" srcdoc="<a href='https://example.com/'>Письмо</a>"></iframe>`,
  '/letter.html': FRAME,
  '/pdf.html': FRAME,
};
const table = { getState() {}, saveDraft() {}, sendMessage() {} } as unknown as OperationTable;

/** Runs in the page. Addresses are opened in order, so once this frame has loaded, all earlier ones have been opened. */
export const AFTER_ALL_OPENED = `new Promise((loaded) => {
  const frame = document.createElement('iframe');
  frame.srcdoc = 'x';
  frame.onload = () => loaded(frame.remove());
  document.body.append(frame);
})`;

/** Tests what the program expects of any window, and returns the calls made by its page. */
export function testWindowContract(openDesktop: () => Promise<TestedDesktop>) {
  const served: string[] = [];
  const calls: PageCall[] = [];
  const onClosed = vi.fn();
  let desktop: TestedDesktop;
  let window: DesktopWindow;
  const inPage = (expression: string) => desktop.inPage(expression);

  async function open() {
    window = await desktop.openWindow({
      title: 'Velmora Mail',
      icon: join(RESOURCES, 'icon.png'),
      size: { width: 1200, height: 800 },
      minimumSize: { width: 600, height: 400 },
      background: '#f2f5fa',
      storageDirectory: desktop.folder,
      async pageFiles({ host, path }) {
        served.push(path);
        // A window is open although something in its page never arrives.
        if (path === '/late.png') return new Promise(() => {});
        const file = host === 'app' ? FILES[path] : undefined;
        return {
          status: file === undefined ? 404 : 200,
          headers: { 'Content-Type': 'text/html; charset=utf-8' },
          body: Buffer.from(file ?? ''),
        };
      },
      framePaths: ['/letter.html', '/pdf.html'],
      onClosed,
    });
    await window.load(
      { path: '/index.html' },
      {
        ...pageBridge(table),
        async onCall(call) {
          calls.push(call);
          if (call.name === 'saveDraft') return { ok: true, value: 'я'.repeat(10_000_000) };
          if (call.name === 'sendMessage') throw new Error('No such operation');
          return { ok: true, value: call.input };
        },
      },
    );
  }

  beforeAll(async () => {
    desktop = await openDesktop();
    await open();
  });
  afterAll(async () => {
    await window?.destroy();
    await desktop?.close();
  });

  test('a call carries its input, its answer and the frame it came from', async () => {
    expect(await inPage(`velmora.getState({ text: 'Привет' })`)).toEqual({ text: 'Привет' });
    expect(calls.at(-1)).toEqual({ caller: window.page(), name: 'getState', input: { text: 'Привет' } });
    expect(window.page()).toMatchObject({
      isTopFrame: true,
      address: expect.stringMatching(/\/index\.html$/),
    });
    expect(await inPage(`velmora.getState().then(String)`)).toBe('undefined');
    expect(await inPage(`velmora.saveDraft().then((text) => text.length)`)).toBe(10_000_000);
    expect(await inPage(`velmora.sendMessage().catch(String)`)).toContain('No such operation');
  });

  test('the page hears what the program tells it, until it stops listening', async () => {
    await inPage(
      `void (globalThis.heard = [], globalThis.stop = velmora.onOpenNotification((value) => heard.push(value)))`,
    );
    await window.send('mail:open-notification', { subject: 'Счёт' });
    await window.send('mail:accounts-changed');
    await window.send('mail:open-notification');
    await expect.poll(() => inPage('heard.length')).toBe(2);
    await inPage('stop()');
    await window.send('mail:open-notification');
    expect(await inPage('JSON.stringify(heard)')).toBe('[{"subject":"Счёт"},null]');
  });

  test('the page reaches no address outside the program and has no permissions', async () => {
    const reached = vi.fn();
    const server = createServer((_, response) => {
      reached();
      response.end();
    });
    await using outside = await serveLocally(server);
    const attempt = `fetch('http://127.0.0.1:${outside.port}/').then(() => 'reached', () => 'refused')`;
    expect(await inPage(attempt)).toBe('refused');
    expect(reached).not.toHaveBeenCalled();
    const states = await inPage(`Promise.all(['geolocation', 'notifications', 'camera', 'clipboard-read']
      .map(async (name) => (await navigator.permissions.query({ name })).state))`);
    expect(states).toEqual(['denied', 'denied', 'denied', 'denied']);
  });

  test("other people's content is drawn at a separate address, and frames show nothing else", async () => {
    served.length = 0;
    const drawn = await inPage(`new Promise((resolve) => {
      const heard = [];
      globalThis.onmessage = ({ data }) => heard.push(data) === 3 && resolve(heard.sort());
      for (const address of ['https://example.com/', '/index.html', '/letter.html', '//frame-1.invalid/index.html',
        '//frame-1.invalid/letter.html', '//frame-2.invalid/letter.html', '//frame-3.invalid/pdf.html']) {
        const frame = document.createElement('iframe');
        frame.src = address;
        document.body.append(frame);
      }
    })`);
    const origins = [window.page()?.address, ...(drawn as string[])].map(
      (address) => /^.*?\/\/[^/]+/.exec(`${address}`)?.[0],
    );
    expect(new Set(origins).size).toBe(4);
    expect(served.toSorted()).toEqual(['/letter.html', '/letter.html', '/pdf.html']);
  });

  test('the page opens no window and stays at its address', async () => {
    const address = window.page()?.address;
    await inPage(`globalThis.mark = 'kept'`);
    for (const attempt of [
      `String(open('https://example.com/'))`,
      `void (location = 'https://example.com/')`,
      `void (location = 'about:blank')`,
      `location.reload()`,
    ]) {
      await inPage(attempt);
      await inPage(AFTER_ALL_OPENED);
    }
    expect(await inPage('mark')).toBe('kept');
    expect(window.page()?.address).toBe(address);
  });

  test('the zoom changes the page as a whole and outlives the window, as what the page stores does', async () => {
    const width = Number(await inPage('innerWidth'));
    await inPage(`localStorage.setItem('pane', '320'), velmora.setInterfaceScale(125)`);
    await expect.poll(() => inPage('innerWidth')).toBe(width / 1.25);
    await window.close();
    expect(onClosed).toHaveBeenCalledTimes(1);
    expect(window.page()).toBeUndefined();
    await open();
    expect(await inPage(`[innerWidth, localStorage.getItem('pane')]`)).toEqual([width / 1.25, '320']);
  });

  test('a page that refuses to be left keeps its window', async () => {
    await window.reveal();
    await desktop.pressKey();
    await inPage(`void (onbeforeunload = (event) => event.preventDefault())`);
    expect(await window.close()).toBe(false);
    await inPage(`void (onbeforeunload = null)`);
    expect(await window.close()).toBe(true);
    await open();
  });

  return { calls };
}
