import { createInterface } from 'node:readline';
import { chromium, type Page } from 'playwright';
import type { OperationName, OperationTable } from '../../shared/bridge/operations.ts';
import type { OwnedProcess } from '../../tests/owned-process.ts';
import type { ServersHere } from '../../tests/stand-ins/program-access.ts';
import { startOwnedProgram } from '../owned-program.ts';

/** The addresses of the stand-ins for the sync service, Google and Outlook's servers. */
export type StandIns = { sync: string; google: string; outlook: ServersHere };

export async function startProgram(env: NodeJS.ProcessEnv, standIns?: StandIns) {
  return accessWindow(
    await startOwnedProgram('sandbox/program.ts', env, standIns && [JSON.stringify(standIns)]),
  );
}

/** Connects to the window of a started `program.ts` as soon as the page can call `velmora`. */
export async function accessWindow(program: OwnedProcess) {
  void program.ended.then(() => {
    if (program.errors()) console.error(`The program's errors:\n${program.errors()}`);
  });
  const address = await devToolsAddress(program.stdout);
  if (!address) throw new Error(`The program ended at its start: ${program.errors()}`);
  // Drains the remaining output, which would otherwise fill the pipe and block the program.
  program.stdout.resume();
  const browser = await chromium.connectOverCDP(address);
  const page = browser.contexts().flatMap((context) => context.pages())[0];
  if (!page) throw new Error('The program has no window');
  await page.waitForFunction(() => 'velmora' in window);
  const stop = async () => {
    await browser.close();
    await program.stop();
  };
  return {
    address,
    page,
    processId: program.processId,
    ended: program.ended,
    errors: program.errors,
    stop,
    [Symbol.asyncDispose]: stop,
  };
}

async function devToolsAddress(output: NodeJS.ReadableStream): Promise<string | undefined> {
  for await (const line of createInterface({ input: output })) {
    if (line.startsWith('ws://')) return line;
  }
  return undefined;
}

export type Input<Name extends OperationName> = Parameters<OperationTable[Name]>;
type Result<Name extends OperationName> = Awaited<ReturnType<OperationTable[Name]>>;

/** Calls the program as its page does. If it refuses, this throws with the text that the user would see. */
export function callBridge<Name extends OperationName>(
  page: Page,
  name: Name,
  ...input: Input<Name>
): Promise<Result<Name>> {
  return page.evaluate(
    async ([operation, value]) => {
      const { velmora } = window as unknown as { velmora: Record<string, (input: unknown) => never> };
      if (!velmora[operation]) throw new Error(`The program does not serve ${operation}`);
      return velmora[operation](value);
    },
    [name, input[0]] as const,
  );
}
