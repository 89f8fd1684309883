import { join } from 'node:path';
import { runInContext } from 'node:vm';
import { build } from 'vite';
import { vi } from 'vitest';
import { temporaryFolder } from '../owned-process.ts';
import type { TestedDesktop } from '../shell-contract.ts';

const SOURCE = join(import.meta.dirname, '../../main/desktop-preload.ts');

/**
 * The adapter for Windows and macOS on a shell that is played here. The test file itself puts that in the place of the
 * real one: `vi.mock('electron', () => import('.../electron-double/electron.ts'))`.
 */
export async function startDesktop(platform: 'win32' | 'darwin' | 'linux') {
  vi.resetModules();
  const realPlatform = Object.getOwnPropertyDescriptor(process, 'platform') ?? {};
  Object.defineProperty(process, 'platform', { ...realPlatform, value: platform });
  const folder = temporaryFolder('electron');
  const preload = join(folder.path, 'preload.cjs');
  await build({
    configFile: false,
    logLevel: 'warn',
    build: {
      ...{ outDir: folder.path, emptyOutDir: false, target: 'chrome130', minify: false },
      lib: { entry: SOURCE, formats: ['cjs'], fileName: () => 'preload.cjs' },
      rolldownOptions: { external: ['electron'] },
    },
  });
  const { electronDouble } = await import('./electron.ts');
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
    profile: join(folder.path, 'profile'),
    shell,
    newest,
    openWindow: shell.openWindow,
    async inPage(expression: string): Promise<unknown> {
      const value = await runInContext(expression, newest().contents.main.world);
      return structuredClone(value);
    },
    async pressKey() {
      newest().contents.isUsed = true;
    },
    async close() {
      Object.defineProperty(process, 'platform', realPlatform);
      await folder.remove();
    },
  } satisfies TestedDesktop & Record<string, unknown>;
}
