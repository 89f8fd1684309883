import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { PROGRAM_ROOT } from '../../kit/program-root.ts';
import { loadedOnce } from '../../kit/waiting/loaded-once.ts';
import type { LaunchedBrowser } from './browser-launch.ts';

const EXTENSION = join(PROGRAM_ROOT, 'main/shell/linux/extension');

export type BrowserExtension = ReturnType<typeof createBrowserExtension>;

/** For what only the browser's extensions can do: zoom to any percentage, and show notices. It is loaded on first use. */
export function createBrowserExtension({ browser, session, folder }: LaunchedBrowser) {
  return loadedOnce(async () => {
    const created = browser.next(
      'Target.targetCreated',
      ({ targetInfo }) => targetInfo.type === 'service_worker',
    );
    // A browser that is a snap can't read the program's own folder.
    const path = join(folder, 'extension');
    await cp(EXTENSION, path, { recursive: true });
    await browser.send('Extensions.loadUnpacked', { path, enableInIncognito: true });
    const { targetId } = (await created).targetInfo;
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    const started = session(sessionId);
    // Before the extension's script has run, its functions exist but never answer.
    const ready = started.next('Runtime.consoleAPICalled');
    await started.send('Runtime.enable');
    await ready;
    return started;
  });
}
