/**
 * The longest stretch in milliseconds for which `work` kept everything else of this process waiting. It counts
 * processor time, so other programs on a busy machine don't change it.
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
