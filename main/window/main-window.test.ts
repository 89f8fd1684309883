import { beforeEach, expect, test, vi } from 'vitest';
import type {
  DesktopShell,
  DesktopWindow,
  ShellEvents,
  TrayOptions,
  WindowOptions,
} from '../shell/desktop-shell.ts';
import { createMainWindow } from './main-window.ts';

const options = { icon: 'icon.png', title: 'Velmora Mail' } as WindowOptions;

/** A simulated desktop for any platform, controlled by the test. */
function scriptedShell(platform: DesktopShell['platform'], { hasTray = true } = {}) {
  const events: Partial<ShellEvents> = {};
  const page = { refusesToLeave: false };
  const state = {
    window: 'none' as 'none' | 'hidden' | 'shown' | 'closed',
    tray: undefined as TrayOptions | undefined,
  };
  let opened: WindowOptions;
  const window = {
    async reveal() {
      state.window = 'shown';
    },
    async close() {
      if (!page.refusesToLeave) await window.destroy();
      return !page.refusesToLeave;
    },
    async destroy() {
      state.window = 'closed';
      opened.onClosed();
    },
  } as DesktopWindow;
  const shell = {
    platform,
    on(event, listener) {
      Object.assign(events, { [event]: listener });
      return () => {};
    },
    async openWindow(wanted) {
      state.window = 'hidden';
      opened = wanted;
      return window;
    },
    async createTray(tray) {
      if (!hasTray) throw new Error('No place for an icon');
      state.tray = tray;
      return {
        async remove() {
          state.tray = undefined;
        },
      };
    },
  } as DesktopShell;
  return {
    shell,
    state,
    page,
    events: events as ShellEvents,
    /** Simulates a click on the window's close button. */
    async clickClose() {
      if (opened.hidesOnClose) state.window = 'hidden';
      else await window.close();
    },
  };
}

async function open(desktop: ReturnType<typeof scriptedShell>) {
  const main = createMainWindow(desktop.shell, 'Velmora Mail');
  await main.open(options);
  await main.reveal();
  return main;
}

beforeEach(() => {
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

test.each([
  { platform: 'linux', hasTray: false, after: 'closed' },
  { platform: 'windows', hasTray: true, after: 'hidden' },
  { platform: 'windows', hasTray: false, after: 'closed' },
  { platform: 'macos', hasTray: false, after: 'hidden' },
] as const)('on $platform (tray: $hasTray) the close button leaves the window $after', async (row) => {
  const desktop = scriptedShell(row.platform, row);
  const main = await open(desktop);
  await desktop.clickClose();
  expect(desktop.state.window).toBe(row.after);
  expect(await main.reveal()).toBe(row.after === 'hidden');
});

test('the tray brings the window back and ends the program', async () => {
  const desktop = scriptedShell('windows');
  const main = await open(desktop);
  await desktop.clickClose();
  desktop.state.tray?.onClick();
  await vi.waitUntil(() => desktop.state.window === 'shown');
  const exit = desktop.state.tray?.menu.at(-1);
  if (typeof exit === 'object') exit.onClick();
  await main.closed;
  expect(desktop.state).toEqual({ window: 'closed', tray: undefined });
});

test('a page that is still saving a draft prevents the quit and is shown', async () => {
  const desktop = scriptedShell('macos');
  const main = await open(desktop);
  await desktop.clickClose();
  desktop.page.refusesToLeave = true;
  await main.quit();
  expect(desktop.state.window).toBe('shown');
  expect(main.isEnding()).toBe(false);
  desktop.page.refusesToLeave = false;
  await main.quit();
  expect(desktop.state.window).toBe('closed');
});

test('a quit waits until the draft is saved', async () => {
  const desktop = scriptedShell('windows');
  const main = await open(desktop);
  desktop.page.refusesToLeave = true;
  const quitting = main.quit(10_000);
  await vi.advanceTimersByTimeAsync(9_000);
  expect([desktop.state.window, main.isEnding()]).toEqual(['shown', true]);
  desktop.page.refusesToLeave = false;
  await vi.advanceTimersByTimeAsync(500);
  await quitting;
  expect(desktop.state.window).toBe('closed');
});

test('at the end of the session the page has a few seconds to save, and no window is shown', async () => {
  const desktop = scriptedShell('linux');
  const main = await open(desktop);
  desktop.page.refusesToLeave = true;
  desktop.events.sessionEnd();
  await vi.advanceTimersByTimeAsync(2_500);
  expect(desktop.state.window).toBe('shown');
  expect(await main.reveal()).toBe(false);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(desktop.state.window).toBe('closed');
});

test('a quit before the window exists is carried out later', async () => {
  const main = createMainWindow(scriptedShell('linux').shell, 'Velmora Mail');
  await main.quit();
  expect(main.isEnding()).toBe(true);
});
