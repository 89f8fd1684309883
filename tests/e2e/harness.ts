import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { OperationName } from '../../shared/bridge/operations.ts';
import { startSandbox } from '../../tools/sandbox/sandbox.ts';
import { callBridge, type Input } from '../../tools/sandbox/window-access.ts';
import { personAt } from './person.ts';

/**
 * Starts the whole program on an invisible screen, with sample mail on its own servers:
 *
 *     const app = await openProgram();
 *     await app.page.getByText('План выставки').waitFor();     // a Playwright page, for looking and waiting
 *     await app.person.click(app.page.getByText('Тема'));      // acts with mouse and keyboard
 *     await app.call('getState');                          // the bridge, typed as in the page
 *     await app.imap.addMessages('anna@example.test', 'INBOX', [{ source }]);
 *     await app.letter.getByText('Монтаж').waitFor();          // the content of the open letter
 *     await app.screenshot('reading');                     // returns the path of the picture
 *     await app.close();
 *
 * Works in a test and in a script run by `node`.
 */
export async function openProgram(options: Parameters<typeof startSandbox>[0] = {}) {
  const sandbox = await startSandbox({ hidden: true, messages: 100, ...options });
  const { page, devices } = sandbox;
  for (const device of devices) device.page.setDefaultTimeout(120_000);
  return {
    ...sandbox,
    person: personAt(page),
    letter: page.frameLocator('.mail-frame').frameLocator('iframe'),
    [Symbol.asyncDispose]: sandbox.close,
    call: <Name extends OperationName>(name: Name, ...input: Input<Name>) => callBridge(page, name, ...input),
    async screenshot(name: string) {
      const folder = join(import.meta.dirname, '../../dist/screenshots');
      await mkdir(folder, { recursive: true });
      const path = join(folder, `${name}.png`);
      await page.screenshot({ path });
      return path;
    },
  };
}
export type OpenProgram = Awaited<ReturnType<typeof openProgram>>;
