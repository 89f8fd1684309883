import { registerHooks } from 'node:module';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as delay } from 'node:timers/promises';
import { type Context, runInContext } from 'node:vm';
import { electronDouble } from './electron.ts';

/**
 * Compiled, this file runs the program in the folder in which it is started, and is the `electron` module that the program
 * imports. Each input line is an expression for the program's page; its value or error is returned as a line of JSON.
 */
export * from './electron.ts';

registerHooks({
  resolve: (name, context, next) =>
    name === 'electron' ? { url: import.meta.url, shortCircuit: true } : next(name, context),
});

async function answerOf(expression: string, world: Context) {
  try {
    return { value: await runInContext(expression, world) };
  } catch (error) {
    return { failure: String(error) };
  }
}

async function run(folder: string) {
  const { desktop, becomeReady, quit } = electronDouble;
  await import(join(folder, 'dist/main/desktop.js'));
  becomeReady();
  desktop.exitCode.promise.then((code) => process.exit(code));
  while (!desktop.windows[0]?.state.isVisible) await delay(20);
  const page = desktop.windows[0].contents.main;
  for await (const expression of createInterface({ input: process.stdin })) {
    const answer = await answerOf(expression, page.world);
    console.log(JSON.stringify(answer));
  }
  quit();
}
// Not awaited, because the program imports this file and would wait for it in turn.
void run(process.argv[2] ?? '');
