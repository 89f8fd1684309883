import { join } from 'node:path';
import { runInContext } from 'node:vm';
import { vi } from 'vitest';
import { buildScript, PRELOAD } from '../../tools/build-program.ts';
import type { TestedDesktop } from '../desktop/shell-contract.ts';
import { temporaryFolder } from '../owned-process.ts';

/**
 * Holds the promise and not the path, so starts that overlap share one build.
 */
let built: Promise<string> | undefined;

async function buildPreload(): Promise<string> {
  const file = join(temporaryFolder('preload').path, 'preload.cjs');
  await buildScript(PRELOAD, file);
  return file;
}

type Options = {
  /** The profile of an earlier start, to continue with it. */
  earlierProfile?: string | undefined;
  /** Starts the packaged program with this switch. */
  packedWith?: string;
};

/** Starts the adapter for Windows and macOS on the Electron stand-in, each time in a fresh state. */
export async function startDesktop(
  platform: 'win32' | 'darwin' | 'linux',
  { earlierProfile, packedWith }: Options = {},
) {
  vi.resetModules();
  vi.doMock('electron', () => import('./electron.ts'));
  const realPlatform = Object.getOwnPropertyDescriptor(process, 'platform') ?? {};
  Object.defineProperty(process, 'platform', { ...realPlatform, value: platform });
  const folder = temporaryFolder('electron');
  built ??= buildPreload();
  const preload = await built;
  // Imported after the reset, so its state is new, and the shell gets this same instance through
  // the mock.
  const { electronDouble } = await import('./electron.ts');
  if (packedWith) {
    electronDouble.application.isPackaged = true;
    electronDouble.application.switches.set(packedWith, '');
  }
  // A static import would run before the mock and the platform are in place.
  const { createElectronShell } = await import('../../main/shell/desktop/electron-shell.ts');
  const { desktop } = electronDouble;
  const shell = createElectronShell({ preload });
  const newest = () => {
    const window = desktop.windows.at(-1);
    if (!window) throw new Error('No window was opened');
    return window;
  };
  return {
    ...electronDouble,
    folder: join(folder.path, 'window'),
    profile: earlierProfile ?? join(folder.path, 'profile'),
    shell,
    newest,
    openWindow: shell.openWindow,
    async inPage(expression: string): Promise<unknown> {
      const value = await runInContext(expression, newest().contents.main.world);
      // A result that can't be cloned, such as a function, makes the call fail.
      return structuredClone(value);
    },
    async pressKey() {
      newest().contents.isUsed = true;
    },
    async close() {
      // The shell closes while the platform is still the pretended one; the folder goes last.
      await shell.close();
      Object.defineProperty(process, 'platform', realPlatform);
      await folder.remove();
    },
  } satisfies TestedDesktop & Record<string, unknown>;
}
