import { join } from 'node:path';
import { launchBrowser } from '../../main/shell/linux/browser-launch.ts';
import { temporaryFolder } from '../../tests/owned-process.ts';
import { startVirtualDisplay } from '../../tests/virtual-display.ts';
import { buildPageIfOlder } from '../build-page.ts';
import { startProgram } from '../sandbox/window-access.ts';
import type { Measurement } from './bench.ts';
import { median } from './median.ts';

const RUNS = 7;

/** The moment at which the page first showed something, as a time of day. */
const firstPaint = `new Promise((resolve) => new PerformanceObserver((list) =>
  resolve(performance.timeOrigin + list.getEntries()[0].startTime)
).observe({ type: 'paint', buffered: true }))`;

/** From the start of the process to the first painted page, beside a window of the same browser with one line. */
export async function startToFirstPage(): Promise<Measurement> {
  const display = await startVirtualDisplay();
  const folder = temporaryFolder('bench');
  const env = { ...process.env, DISPLAY: display.name };
  await buildPageIfOlder();
  const times: { program: number[]; window: number[] } = { program: [], window: [] };
  for (let run = 0; run < RUNS; run += 1) {
    times.window.push(await bareWindow(env, join(folder.path, 'bare')));
    times.program.push(await program({ ...env, VELMORA_PROFILE: join(folder.path, `profile-${run}`) }));
  }
  await display.close();
  await folder.remove();
  return {
    name: 'start to the first painted page',
    value: median(times.program),
    yardstick: median(times.window),
  };
}

async function program(env: NodeJS.ProcessEnv): Promise<number> {
  const started = Date.now();
  const { page, stop } = await startProgram(env);
  const painted = await page.evaluate<number>(firstPaint);
  await stop();
  return painted - started;
}

async function bareWindow(env: NodeJS.ProcessEnv, directory: string): Promise<number> {
  const started = Date.now();
  const address = 'data:text/html,<title>Velmora</title><h1>Velmora</h1>';
  const { browser, session, ended } = await launchBrowser({
    address,
    size: { width: 1440, height: 900 },
    directory,
    env,
  });
  const created = browser.next('Target.targetCreated', ({ targetInfo }) => targetInfo.type === 'page');
  await browser.send('Target.setDiscoverTargets', { discover: true });
  const { targetId } = (await created).targetInfo;
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  const page = session(sessionId);
  const evaluate = () => page.send('Runtime.evaluate', { expression: firstPaint, awaitPromise: true });
  // The window may still be on its way from the empty page that the browser begins with.
  const { result } = await evaluate().catch(evaluate);
  browser.send('Browser.close').catch(() => {});
  await ended;
  return result.value - started;
}
