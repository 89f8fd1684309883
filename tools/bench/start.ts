import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { attachToPage } from '../../main/shell/linux/browser-launch.ts';
import { startBrowser } from '../../main/shell/linux/devtools-pipe.ts';
import { findChromium } from '../../main/shell/linux/find-chromium.ts';
import { temporaryFolder } from '../../tests/owned-process.ts';
import { compiledProgram } from '../compiled-program.ts';
import { startLikeProgram } from '../owned-program.ts';
import { startSandbox } from '../sandbox/sandbox.ts';
import { callBridge } from '../sandbox/window-access.ts';
import type { Measurement } from './measurement.ts';
import { median } from './median.ts';

const RUNS = 7;

/**
 * Measures the time from the start of the process to the first painted message list of a known mailbox, compared with
 * a window of the same browser that shows one line.
 */
export async function startToFirstList(): Promise<Measurement> {
  const { env, close } = await sandboxWithClosedWindow();
  const folder = temporaryFolder('bench');
  const times: { program: number[]; window: number[] } = { program: [], window: [] };
  for (let run = 0; run < RUNS; run += 1) {
    times.window.push(await bareWindow(env, folder.path));
    times.program.push(await program(env));
  }
  await close();
  await folder.remove();
  const yardstick = median(times.window);
  return {
    name: 'start to the first painted message list, beside a bare window',
    value: median(times.program),
    yardstick,
    goal: yardstick + 200,
  };
}

/** The mail is stored on this computer, as it is after the first day of use. */
async function sandboxWithClosedWindow() {
  const sandbox = await startSandbox({ hidden: true });
  const list = async (cacheOnly: boolean) =>
    (await callBridge(sandbox.page, 'listMessages', { cacheOnly })).messages.length;
  const listed = await list(false);
  while ((await list(true)) < listed) await delay(200);
  await sandbox.page.close();
  await sandbox.ended;
  return sandbox;
}

async function program(env: NodeJS.ProcessEnv): Promise<number> {
  const script = await compiledProgram(join(import.meta.dirname, 'watched-program.ts'));
  const started = Date.now();
  const { stdout, errors, stop } = startLikeProgram(script, env);
  const [painted] = await Promise.race([once(stdout, 'data'), once(stdout, 'end')]);
  await stop();
  if (!painted) throw new Error(`The program ended at its start: ${errors()}`);
  return Number(painted) - started;
}

/** Returns the time of day at which the page was first painted. */
const firstPaint = `new Promise((resolve) => new PerformanceObserver((list) =>
  resolve(performance.timeOrigin + list.getEntries()[0].startTime)
).observe({ type: 'paint', buffered: true }))`;

/** Opens the browser in the ordinary way, without the switches that make the program's window start faster. */
async function bareWindow(env: NodeJS.ProcessEnv, directory: string): Promise<number> {
  const started = Date.now();
  const window = startBrowser(
    findChromium(env),
    [
      '--remote-debugging-pipe',
      `--user-data-dir=${join(directory, String(started))}`,
      '--no-first-run',
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      '--window-size=1440,900',
      '--app=data:text/html,<title>Velmora</title><h1>Velmora</h1>',
    ],
    env,
  );
  const { session } = await attachToPage(window);
  const evaluate = () => session.send('Runtime.evaluate', { expression: firstPaint, awaitPromise: true });
  // The first attempt fails if the window is just leaving the browser's initial empty page.
  const { result } = await evaluate().catch(evaluate);
  window.browser.send('Browser.close').catch(() => {});
  await window.ended;
  return result.value - started;
}
