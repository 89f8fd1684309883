import { execFile } from 'node:child_process';
import type { DevToolsPipe, DevToolsSession } from './devtools-pipe.ts';

/** Of what the process of a frame may reserve, an empty one already takes up to 0.6 GiB, though it uses little of it. */
const MEMORY_LIMIT = 1.5 * 1024 ** 3;

/**
 * Looks after the frames that the browser draws in processes of their own. To the protocol each is a page for itself,
 * which waits until it is prepared.
 */
export async function prepareFrameProcesses(
  { browser, session }: DevToolsPipe,
  page: DevToolsSession,
  guard: { source: string; worldName: string },
): Promise<void> {
  /** The page's own process and those that were there before it. */
  let unlimited = new Set<number>();

  async function renderers(): Promise<number[]> {
    const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
    return processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id);
  }

  async function limitMemory() {
    for (const id of await renderers()) {
      // Where the command is missing, a letter can only be given up for the time it takes.
      if (!unlimited.has(id)) execFile('prlimit', [`--pid=${id}`, `--data=${MEMORY_LIMIT}`], () => {});
    }
  }

  async function prepare(frame: DevToolsSession) {
    await Promise.all([
      // Otherwise the script is noted and never runs.
      frame.send('Page.enable'),
      frame.send('Page.addScriptToEvaluateOnNewDocument', guard),
      // Nobody answers: whatever is asked for in there, the request goes no further.
      frame.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      frame.send('Runtime.runIfWaitingForDebugger'),
    ]);
    // Only a process that answers has surely been started.
    await limitMemory();
  }

  /** The page itself would never learn that the process of a frame has ended, say for want of memory. */
  async function tellOfEnd(frameId: string) {
    const owner = await page.send('DOM.getFrameOwner', { frameId });
    const { object } = await page.send('DOM.resolveNode', owner);
    if (!object.objectId) return;
    await page.send('Runtime.callFunctionOn', {
      objectId: object.objectId,
      functionDeclaration: "function () { this.dispatchEvent(new Event('error')) }",
    });
  }

  page.on('Page.loadEventFired', async () => {
    unlimited = new Set(await renderers().catch(() => []));
  });
  page.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const opened = session(sessionId);
    // By then the frame may be gone.
    opened.on('Inspector.targetCrashed', () => tellOfEnd(targetInfo.targetId).catch(() => {}));
    const started =
      targetInfo.type === 'worker' ? opened.send('Runtime.runIfWaitingForDebugger') : prepare(opened);
    // It may be gone before it is prepared.
    started.catch(() => {});
  });
  await page.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    // The page's workers wait too, and would do so for ever if nobody heard of them.
    filter: [{ type: 'iframe' }, { type: 'worker' }],
  });
}
