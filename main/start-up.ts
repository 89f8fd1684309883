import { access, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { UserError } from '../shared/user-error.ts';
import { createCallAnswerer } from './bridge/answer-calls.ts';
import { createChangeEvents } from './bridge/page-events.ts';
import { pageBridge } from './bridge/page-script.ts';
import type { Controller } from './controller.ts';
import { removeUnfinishedFiles } from './kit/files/replace-file.ts';
import { mailError } from './kit/mail-error.ts';
import { PROGRAM_ROOT, RESOURCES } from './kit/program-root.ts';
import { INSTALLED_APP_ID } from './kit/system/app-id.ts';
import { waitAtMost } from './kit/waiting/wait-at-most.ts';
import { locateProfile } from './profile/profile-directory.ts';
import type { Manifest, Program, Start } from './program.ts';
import type { DesktopShell, DesktopWindow } from './shell/desktop-shell.ts';
import { getPackagedStagingOrigin, STAGING_APP_ID, stagingProfile } from './sync/service/staging-origin.ts';
import { createMainWindow } from './window/main-window.ts';
import { createPageFiles } from './window/page-files.ts';

const PAGE_DIRECTORY = join(PROGRAM_ROOT, 'dist/page');
/** After the window has closed, the process waits this long for everything to be stored. */
const STORE_PATIENCE = 5_000;
/** The page gets this time for its first list before the background work starts. */
const FIRST_LIST_TIME = 300;
const DEVELOPMENT_ADDRESS = /^http:\/\/127\.0\.0\.1:5173\/?$/;

export async function runProgram({ shell, env, syncOrigin }: Start): Promise<number> {
  // With this variable Node would accept any certificate, and an attacker in the network could read every password.
  delete process.env.NODE_TLS_REJECT_UNAUTHORIZED;
  const manifest: Manifest = JSON.parse(await readFile(join(PROGRAM_ROOT, 'package.json'), 'utf8'));
  const stagingOrigin = getPackagedStagingOrigin(shell.isPackaged, manifest.velmoraStagingSync);
  const dataRoot = await shell.dataRoot();
  const profile = locateProfile({
    dataRoot,
    chosen: env.VELMORA_PROFILE,
    staging: stagingOrigin === undefined ? undefined : stagingProfile(stagingOrigin),
  });
  const mainWindow = createMainWindow(shell, profile.appName);
  try {
    if (!(await shell.lockInstance(profile.directory, mainWindow.reveal))) return 0;
    // Only the holder of the profile's lock writes here, and it has not started to.
    await removeUnfinishedFiles(profile.directory);
    const program = { shell, env, manifest, stagingOrigin, profile, mainWindow };
    await runWindow({ ...program, syncOrigin: syncOrigin ?? stagingOrigin });
    return 0;
  } catch (error) {
    if (!mainWindow.isEnding()) await shell.showError(profile.appName, mailError(error));
    return 1;
  } finally {
    await shell.close();
  }
}

async function runWindow(program: Program): Promise<void> {
  const { shell, mainWindow } = program;
  const changes = createChangeEvents(mainWindow.send);
  await shell.setIdentity(identity(program));
  await shell.showStandardMenu();
  const { promise: isOpening, resolve: onOpening } = Promise.withResolvers<void>();
  const opening = openWindow(program, onOpening);
  let controller: Controller | undefined;
  try {
    // Loading the services takes half a second, so it starts after the window has been requested.
    await Promise.race([isOpening, opening]);
    const { buildController } = await import('./build-controller.ts');
    controller = await buildController({ ...program, changes });
    // A failure here occurs again when the page makes the same request, which then reports it.
    controller.warmUp().catch(() => {});
    const window = await opening;
    // The user may have closed the window or quit meanwhile.
    if (mainWindow.isEnding() || !mainWindow.current()) return;
    await loadPage(program, window, controller);
    if (mainWindow.isEnding() || !mainWindow.current()) return;
    const { start, resume } = controller;
    let stopListening = () => {};
    const starting = setTimeout(() => {
      // Makes V8 free memory earlier. During the start this would cost a tenth of its time.
      setFlagsFromString('--memory-saver-mode');
      start();
      stopListening = shell.on('resume', resume);
    }, FIRST_LIST_TIME);
    if (shell.platform === 'windows') {
      const { removeAbandonedInstallers } = await import('./update/installer-file.ts');
      void removeAbandonedInstallers(tmpdir());
    }
    await mainWindow.closed;
    clearTimeout(starting);
    stopListening();
  } finally {
    changes.stop();
    await opening.then((window) => window.destroy()).catch(() => {});
    const stopping = controller?.stop().catch(() => {});
    if (stopping) await waitAtMost(STORE_PATIENCE, stopping);
  }
}

async function openWindow(program: Program, onOpening: () => void): Promise<DesktopWindow> {
  const { shell, env, profile, mainWindow } = program;
  const development = developmentAddress(shell, env);
  if (development === undefined) await requirePage();
  return mainWindow.open({
    title: profile.appName,
    icon: join(RESOURCES, shell.platform === 'windows' ? 'icon.ico' : 'icon.png'),
    size: { width: 1440, height: 900 },
    minimumSize: { width: 1080, height: 700 },
    background: '#f2f5fa',
    ...(shell.platform === 'windows' && {
      overlayButtons: { height: 60, background: '#00000000', symbols: '#718096' },
    }),
    storageDirectory: join(profile.directory, 'window'),
    pageFiles: createPageFiles(PAGE_DIRECTORY),
    framePaths: ['/letter.html', '/pdf.html', '/picture.html'],
    developmentOrigin: development && new URL(development).origin,
    onOpening,
  });
}

async function loadPage({ shell, env, mainWindow }: Program, window: DesktopWindow, controller: Controller) {
  const { operations } = controller;
  const development = developmentAddress(shell, env);
  await window.load(development ? { developmentAddress: development } : { path: '/index.html' }, {
    ...pageBridge(operations),
    onCall: createCallAnswerer({ operations, ownPage: () => mainWindow.current()?.page() }),
  });
  await mainWindow.reveal();
}

/** During development the page may be loaded only from this address. */
function developmentAddress(shell: DesktopShell, env: NodeJS.ProcessEnv): string | undefined {
  const address = env.VELMORA_DEV_URL;
  return !shell.isPackaged && address && DEVELOPMENT_ADDRESS.test(address) ? address : undefined;
}

async function requirePage(): Promise<void> {
  try {
    await access(join(PAGE_DIRECTORY, 'index.html'));
  } catch (cause) {
    throw new UserError('Страница программы ещё не собрана. Выполните npm run build и запустите снова.', {
      cause,
    });
  }
}

/** Keeps notices of development and test runs apart from those of the installed program. */
function identity({ shell, stagingOrigin, profile }: Program): string {
  if (stagingOrigin !== undefined) return STAGING_APP_ID;
  return shell.isPackaged && !profile.isIsolated ? INSTALLED_APP_ID : `${INSTALLED_APP_ID}.dev`;
}
