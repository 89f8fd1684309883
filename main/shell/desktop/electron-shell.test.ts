import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { testFetchContract } from '../../../tests/desktop/fetch-contract.ts';
import { startDesktop } from '../../../tests/electron-double/start-desktop.ts';
import { serveLocally } from '../../../tests/serve-locally.ts';
import { portable } from '../../../tools/package/installers.ts';
import { createMainWindow } from '../../window/main-window.ts';
import { takeFileLock } from '../file-lock.ts';

const ICON = join(import.meta.dirname, '../../../build-assets/icon.png');
type Desktop = Awaited<ReturnType<typeof startDesktop>>;
let desktop: Desktop;
afterEach(() => desktop.close());

async function start(platform: 'win32' | 'darwin' | 'linux') {
  desktop = await startDesktop(platform);
  const isHeld = desktop.shell.lockInstance(desktop.profile, () => {});
  await desktop.shell.profileChosen;
  desktop.becomeReady();
  await isHeld;
  return desktop;
}

/** Opens the window with a page that a test can make refuse to close. */
async function openMainWindow({ shell, folder }: Desktop) {
  const main = createMainWindow(shell, 'Velmora Mail');
  const window = await main.open({
    title: 'Velmora Mail',
    icon: ICON,
    background: '#f2f5fa',
    storageDirectory: folder,
    size: { width: 1440, height: 900 },
    minimumSize: { width: 1080, height: 700 },
    overlayButtons: { height: 60, background: '#00000000', symbols: '#718096' },
    framePaths: ['/letter.html', '/pdf.html'],
    pageFiles: async () => ({ status: 200, headers: {}, body: Buffer.from('<title>Почта</title>') }),
  });
  await window.load({ path: '/index.html' }, { script: '', values: [[], {}], onCall: async () => undefined });
  await main.reveal();
  return main;
}

const holdPage = () => desktop.inPage(`void (onbeforeunload = (event) => event.preventDefault())`);
const releasePage = () => desktop.inPage(`void (onbeforeunload = null)`);

describe('a start', () => {
  test('chooses its profile before the system is ready and is notified about the next start', async () => {
    desktop = await startDesktop('win32');
    const onSecondStart = vi.fn();
    const isHeld = desktop.shell.lockInstance(desktop.profile, onSecondStart);
    await desktop.shell.profileChosen;
    expect(desktop.application.getPath('userData')).toBe(desktop.profile);
    desktop.becomeReady();
    expect(await isHeld).toBe(true);
    desktop.application.emit('second-instance', {}, [], '', {});
    expect(onSecondStart).toHaveBeenCalledTimes(1);
  });

  test('with --quit only asks the running program to close, as the installer does', async () => {
    const { application, shell, profile } = await start('win32');
    const onQuit = vi.fn();
    shell.on('quit', onQuit);
    application.emit('second-instance', {}, ['Velmora Mail.exe', '--quit'], '', {});
    expect(onQuit).toHaveBeenCalledTimes(1);
    await desktop.close();

    vi.spyOn(process, 'argv', 'get').mockReturnValue(['Velmora Mail.exe', '--quit']);
    desktop = await startDesktop('win32', { earlierProfile: profile });
    const isHeld = desktop.shell.lockInstance(profile, () => {});
    await desktop.shell.profileChosen;
    desktop.becomeReady();
    expect(await isHeld).toBe(false);
    vi.restoreAllMocks();
  });

  test("doesn't use a profile that is already open", async () => {
    desktop = await startDesktop('darwin');
    desktop.desktop.lockedDirectories.add(desktop.profile);
    expect(await desktop.shell.lockInstance(desktop.profile, () => {})).toBe(false);
  });

  test('reports a profile that is open in another copy of the program', async () => {
    desktop = await startDesktop('win32');
    await mkdir(desktop.profile);
    using _ = takeFileLock(join(desktop.profile, 'instance.lock'));
    const second = desktop.shell.lockInstance(desktop.profile, () => {});
    await expect(second).rejects.toThrow('в другой копии программы');
  });

  test('reports a write-protected profile folder by name', async () => {
    desktop = await startDesktop('win32', { earlierProfile: '/sys' });
    const failure = desktop.shell.lockInstance('/sys', () => {});
    await expect(failure).rejects.toThrow('Папка профиля недоступна для записи: /sys.');
    await desktop.shell.profileChosen;
    await desktop.shell.showError('Velmora Mail', 'Не вышло');
    expect(desktop.desktop.errors).toEqual([{ title: 'Velmora Mail', content: 'Не вышло' }]);
  });
});

describe('the window', () => {
  test('hides in the Windows tray, reopens from it, and quits from it when the page agrees', async () => {
    const { newest, desktop: around } = await start('win32');
    const main = await openMainWindow(desktop);
    newest().close();
    expect(newest().state.isVisible).toBe(false);
    const [tray] = around.trays;
    tray?.emit('click');
    expect(newest().state).toMatchObject({ isVisible: true, isFocused: true });

    await desktop.pressKey();
    await holdPage();
    newest().close();
    const quit = tray?.menu?.items.at(-1) as { click(): void };
    quit.click();
    await expect.poll(() => newest().state.isVisible).toBe(true);
    expect(main.isEnding()).toBe(false);
    await releasePage();
    quit.click();
    await main.closed;
    expect(tray?.isDestroyed()).toBe(true);
  });

  test("shows an error if its page can't reach the program", async () => {
    const { shell, folder } = await start('win32');
    const window = await shell.openWindow({
      title: '',
      icon: '',
      background: '',
      storageDirectory: folder,
      framePaths: ['/letter.html', '/pdf.html'],
      size: { width: 800, height: 600 },
      minimumSize: { width: 0, height: 0 },
      onClosed() {},
      pageFiles: async () => ({ status: 200, headers: {}, body: Buffer.from('') }),
    });
    const bridge = { script: '', values: ['no list of names', null], onCall: async () => undefined };
    await expect(window.load({ path: '/index.html' }, bridge)).rejects.toThrow('Не удалось загрузить');
  });

  test('fits the screen of a small notebook', async () => {
    const { newest, desktop: around } = await start('win32');
    around.workAreaSize = { width: 1280, height: 672 };
    await openMainWindow(desktop);
    expect(newest().options).toMatchObject({ width: 1280, height: 672, minWidth: 1080, minHeight: 672 });
  });

  test('leaves full screen on a Mac before it hides, and reopens from the Dock', async () => {
    const { newest, application, quit } = await start('darwin');
    const main = await openMainWindow(desktop);
    newest().state.isFullScreen = true;
    newest().close();
    await expect.poll(() => newest().state).toMatchObject({ isVisible: false, isFullScreen: false });
    application.emit('activate', {}, false);
    expect(newest().state.isVisible).toBe(true);
    quit();
    await main.closed;
  });

  test.each(['win32', 'darwin'] as const)(
    'keeps %s from ending the session until the page has saved its letter',
    async (platform) => {
      const { newest, shutDown } = await start(platform);
      const main = await openMainWindow(desktop);
      await desktop.pressKey();
      await holdPage();
      shutDown();
      await new Promise((resolve) => setTimeout(resolve, 100));
      expect(newest().isDestroyed()).toBe(false);
      await releasePage();
      await main.closed;
    },
  );

  test('reloads its page after a crash, unless it crashes while loading', async () => {
    const { newest } = await start('win32');
    const main = await openMainWindow(desktop);
    const { contents } = newest();
    contents.crash();
    await expect.poll(() => contents.main.url).toBe('velmora-mail://app/index.html');
    expect(await desktop.inPage('typeof velmora')).toBe('object');
    contents.crash();
    contents.crash();
    await new Promise(setImmediate);
    expect(main.current()).toBeDefined();
  });

  test('ends the process of a letter that uses too much memory, never its own', async () => {
    const { newest, desktop: around } = await start('win32');
    await openMainWindow(desktop);
    const kill = vi.spyOn(process, 'kill').mockReturnValue(true);
    await desktop.inPage(`new Promise((loaded) => {
      const frame = document.createElement('iframe');
      frame.src = '//frame-1.invalid/letter.html';
      frame.onload = () => loaded();
      document.body.append(frame);
    })`);
    const { main } = newest().contents;
    const letter = main.frames[0]?.osProcessId ?? 0;
    around.memory.set(main.osProcessId, 3_000_000).set(letter, 300_000);
    await new Promise((resolve) => setTimeout(resolve, 2_100));
    expect(kill).not.toHaveBeenCalled();
    around.memory.set(letter, 3_000_000);
    await expect.poll(() => kill.mock.calls).toEqual([[letter, 'SIGKILL']]);
    kill.mockRestore();
  });
});

test('a notification can be clicked after Windows has hidden it, and only the first click counts; an older one shows the window', async () => {
  const { shell, desktop: around } = await start('win32');
  const onClick = vi.fn();
  await shell.notices.show({ title: 'Анна', body: 'Счёт', onClick });
  const [notice] = around.notices;
  notice?.emit('close', { reason: 'timedOut' });
  notice?.emit('click');
  notice?.emit('click');
  expect(onClick).toHaveBeenCalledTimes(1);

  const showWindow = vi.fn();
  shell.on('activate', showWindow);
  around.clickOldNotice();
  expect(showWindow).toHaveBeenCalledTimes(1);
});

test('file dialogs return paths, or nothing when cancelled', async () => {
  const { shell, desktop: around } = await start('darwin');
  around.chosenFiles = ['/tmp/Отчёт 1.pdf', '/tmp/b.txt'];
  expect(await shell.dialogs.open({ title: 'Выбрать файлы', multiple: true })).toEqual(around.chosenFiles);
  const options = { title: 'Сохранить', defaultName: 'Вложения.zip' };
  expect(await shell.dialogs.save(options)).toBe('/tmp/Отчёт 1.pdf');
  around.chosenFiles = [];
  expect(await shell.dialogs.save(options)).toBeUndefined();
  expect(await shell.dialogs.open({ title: 'Выбрать файлы' })).toEqual([]);
  expect(around.dialogs.map(({ properties }) => properties)).toEqual([
    ['openFile', 'multiSelections'],
    undefined,
    undefined,
    ['openFile'],
  ]);
});

test("the portable program doesn't change the Start menu", async () => {
  vi.stubEnv('PORTABLE_EXECUTABLE_FILE', 'E:\\Velmora.exe');
  const { shell, application } = await start('win32');
  application.productName = portable.productName ?? '';
  const programs = join(application.getPath('appData'), 'Microsoft/Windows/Start Menu/Programs');
  await mkdir(programs, { recursive: true });
  await writeFile(join(programs, 'Velmora Mail.lnk'), 'installed');
  await shell.setIdentity('ru.velmora.mail');
  expect(await readdir(programs)).toHaveLength(2);
  await shell.close();
  vi.unstubAllEnvs();
  expect(await readdir(programs)).toEqual(['Velmora Mail.lnk']);
  expect(await readFile(join(programs, 'Velmora Mail.lnk'), 'utf8')).toBe('installed');
  await rm(application.getPath('appData'), { recursive: true });
});

test("the packaged program doesn't allow remote debugging", async () => {
  desktop = await startDesktop('win32', { packedWith: 'remote-debugging-port' });
  expect([...desktop.application.switches.keys()]).not.toContain('remote-debugging-port');
});

testFetchContract(async () => (await start('win32')).shell.fetch);

test('requests to services send no cookies, follow no redirects and report errors like other connections', async () => {
  const { shell } = await start('win32');
  const cookies: (string | undefined)[] = [];
  const server = createServer(({ headers, url }, response) => {
    cookies.push(headers.cookie);
    response.writeHead(url === '/moved' ? 302 : 200, { Location: '/elsewhere' }).end('да');
  });
  const service = await serveLocally(server);
  const address = `http://127.0.0.1:${service.port}`;
  const ask = (path: string, signal?: AbortSignal) =>
    shell.fetch(address + path, {
      method: 'POST',
      body: 'вопрос',
      redirect: 'error',
      ...(signal && { signal }),
    });
  expect(await (await ask('/')).text()).toBe('да');
  await expect(ask('/moved')).rejects.toThrow(new TypeError('fetch failed'));
  await expect(ask('/', AbortSignal.abort(new Error('Отменено')))).rejects.toThrow('Отменено');
  expect(cookies).toEqual([undefined, undefined]);
  await service.close();
  await expect(ask('/')).rejects.toThrow(new TypeError('fetch failed'));
});

test('a link too long for a Windows command line still opens', async () => {
  const { shell, desktop: around } = await start('win32');
  await shell.openAddress(`https://example.com/?a=1&b="${'я'.repeat(1000)}`);
  expect(around.opened).toEqual([expect.stringContaining('url=https://example.com/?a=1&amp;b=%22%D1%8F')]);
});

test("an address that can't be opened is reported", async () => {
  const { shell, desktop: around } = await start('win32');
  await shell.openAddress('https://пример.рф/');
  expect(around.opened).toEqual(['https://xn--e1afmkfd.xn--p1ai/']);
  around.hasBrowser = false;
  await expect(shell.openAddress('https://example.com/')).rejects.toThrow('Не удалось открыть ссылку');
});
