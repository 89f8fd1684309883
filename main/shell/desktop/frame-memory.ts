import { app, type WebContents } from 'electron';

/** Ten times the memory of an ordinary letter, in kilobytes as Electron counts. */
const MEMORY_LIMIT = 1024 ** 2;
const CHECK_INTERVAL = 2_000;

/**
 * Ends frame processes that take too much memory. Returns a function that stops the checks. The page's own process is
 * never ended.
 */
export function limitFrameMemory(contents: WebContents): () => void {
  const timer = setInterval(() => {
    if (contents.isDestroyed() || contents.mainFrame.isDestroyed()) return;
    const { mainFrame } = contents;
    const frames = new Set(mainFrame.framesInSubtree.map((frame) => frame.osProcessId));
    frames.delete(mainFrame.osProcessId);
    if (frames.size === 0) return;
    for (const { pid, memory } of app.getAppMetrics()) {
      const taken = memory.privateBytes ?? memory.workingSetSize;
      if (frames.has(pid) && taken > MEMORY_LIMIT) endProcess(pid);
    }
  }, CHECK_INTERVAL).unref();
  return () => clearInterval(timer);
}

function endProcess(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // The process has already ended.
  }
}
