/**
 * Returns the longest time in milliseconds for which `work` blocked the rest of this process. It measures processor
 * time, so that other programs on a busy machine don't matter.
 */
export async function longestPause(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = processorTime();
  let isDone = false;
  const nextTurn = () => {
    const now = processorTime();
    longest = Math.max(longest, now - last);
    last = now;
    if (!isDone) setImmediate(nextTurn);
  };
  setImmediate(nextTurn);
  try {
    await work();
  } finally {
    isDone = true;
    nextTurn();
  }
  return longest;
}

function processorTime(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1_000;
}
