import { execFile } from 'node:child_process';
import type { DevToolsPipe, DevToolsSession } from './devtools-pipe.ts';

/** The limit for reserved memory. An empty frame's process already reserves up to 0.6 GiB, though it uses little of it. */
const MEMORY_LIMIT = 1.5 * 1024 ** 3;

/**
 * Prepares the frames that have processes of their own. In the protocol each is a separate page, which waits until it
 * is prepared.
 */
export async function prepareFrameProcesses(
  { browser, session }: DevToolsPipe,
  page: DevToolsSession,
  guard: { source: string; worldName: string },
): Promise<void> {
  /** The page's own process and all that existed before it. */
  let unlimited = new Set<number>();

  async function renderers(): Promise<number[]> {
    const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
    return processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id);
  }

  async function limitMemory() {
    for (const id of await renderers()) {
      // Without the `prlimit` command, letters are stopped only for taking too long.
      if (!unlimited.has(id)) execFile('prlimit', [`--pid=${id}`, `--data=${MEMORY_LIMIT}`], () => {});
    }
  }

  async function prepare(frame: DevToolsSession) {
    await Promise.all([
      // Without this, the script is accepted but never runs.
      frame.send('Page.enable'),
      frame.send('Page.addScriptToEvaluateOnNewDocument', guard),
      // Requests of the frame stay unanswered, so none reaches a network.
      frame.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      frame.send('Runtime.runIfWaitingForDebugger'),
    ]);
    // The process has certainly started once it answers.
    await limitMemory();
  }

  /** Reports the end of a frame's process to the page, which can't detect it. */
  async function tellOfEnd(frameId: string) {
    const owner = await page.send('DOM.getFrameOwner', { frameId });
    const { object } = await page.send('DOM.resolveNode', owner);
    if (!object.objectId) return;
    await page.send('Runtime.callFunctionOn', {
      objectId: object.objectId,
      functionDeclaration: "function () { this.dispatchEvent(new Event('error')) }",
    });
  }

  // No letter can be open yet. The load event would come too late for one that the user opens at once.
  page.on('Page.domContentEventFired', async () => {
    unlimited = new Set(await renderers().catch(() => []));
  });
  page.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const opened = session(sessionId);
    // The frame may already have gone.
    opened.on('Inspector.targetCrashed', () => tellOfEnd(targetInfo.targetId).catch(() => {}));
    const started =
      targetInfo.type === 'worker' ? opened.send('Runtime.runIfWaitingForDebugger') : prepare(opened);
    // The frame may disappear before it is prepared.
    started.catch(() => {});
  });
  await page.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    // The page's workers also wait to be resumed.
    filter: [{ type: 'iframe' }, { type: 'worker' }],
  });
}
