import { readdir, readFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { isWholeCopy } from '../../tests/archive/whole-copy.ts';
import { startSandbox } from '../sandbox/sandbox.ts';
import { callBridge } from '../sandbox/window-access.ts';
import type { Measurement } from './measurement.ts';

const MINUTES = 10;
/** Linux counts processor time in hundredths of a second. */
const TICK_MS = 10;

/** Measures the processor time of an open but unused program with two fully stored mailboxes. */
export async function idleProcessorTime(): Promise<Measurement[]> {
  const sandbox = await startSandbox({ hidden: true, messages: 100 });
  const isLoading = async () => {
    const { accounts } = await callBridge(sandbox.page, 'getMailArchiveStatus');
    return accounts.length < 2 || !accounts.every(isWholeCopy);
  };
  while (await isLoading()) await delay(1_000);
  await delay(10_000);
  const before = await processorTimes(sandbox.processId);
  await delay(MINUTES * 60_000);
  const after = await processorTimes(sandbox.processId);
  await sandbox.close();
  const name = `processor time in ${MINUTES} quiet minutes`;
  return [
    { name: `${name}: the program`, value: after.own - before.own },
    { name: `${name}: its window`, value: after.window - before.window },
  ];
}

/** Returns the processor time of a process and of all processes that it has started. */
async function processorTimes(processId: number | undefined): Promise<{ own: number; window: number }> {
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const stats = await Promise.all(ids.map((id) => readFile(`/proc/${id}/stat`, 'utf8').catch(() => '')));
  const processes = stats.filter(Boolean).map((stat) => {
    // The process name, in brackets, may contain any characters.
    const [, parent, ...rest] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    return {
      id: Number.parseInt(stat, 10),
      parent: Number(parent),
      time: (Number(rest[9]) + Number(rest[10])) * TICK_MS,
    };
  });
  const timeOf = (id: number | undefined) => processes.find((process) => process.id === id)?.time ?? 0;
  const below = (id: number | undefined): number =>
    processes
      .filter(({ parent }) => parent === id)
      .reduce((sum, child) => sum + child.time + below(child.id), 0);
  return { own: timeOf(processId), window: below(processId) };
}
