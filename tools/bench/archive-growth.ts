import { setTimeout as delay } from 'node:timers/promises';
import { type Sandbox, startSandbox } from '../sandbox/sandbox.ts';
import { callBridge } from '../sandbox/window-access.ts';
import type { Measurement } from './measurement.ts';
import { memory } from './memory.ts';

const SMALL = 20_000;
const LARGE = 100_000;
/** After this time the program has freed the memory that it needed for archiving. */
const REST_MS = 30_000;
/** After this time the program has freed the memory that it needed for searching. */
const REST_AFTER_SEARCH_MS = 90_000;
/** A rare word, and two letters, for which far more of the mail must be opened. */
const QUERIES = ['аннигиляция', 'ъъ'];

/** Archives a large folder with the whole program, compared with a smaller one, and measures the memory. */
export async function archiveGrowth(): Promise<Measurement[]> {
  const small = await archiveFolder(SMALL);
  const large = await archiveFolder(LARGE);
  return [
    {
      name: `1000 messages of a folder of ${LARGE} archived, beside one of ${SMALL}`,
      value: large.perThousand,
      yardstick: small.perThousand,
      goal: small.perThousand,
    },
    { name: 'memory of the main process while it archives', value: large.archiving, unit: 'MB', goal: 200 },
    { name: 'memory of the main process at rest afterwards', value: large.atRest, unit: 'MB', goal: 150 },
    {
      name: `memory of the main process after searches in ${LARGE} messages`,
      value: large.searching,
      unit: 'MB',
      goal: 200,
    },
    { name: 'memory of the main process at rest after them', value: large.searched, unit: 'MB', goal: 150 },
  ];
}

async function archiveFolder(messages: number) {
  const sandbox = await startSandbox({ hidden: true, messages });
  const first = { time: performance.now(), count: await archived(sandbox) };
  let count = first.count;
  while (count < messages) {
    await delay(500);
    count = await archived(sandbox);
  }
  const perThousand = ((performance.now() - first.time) / (count - first.count)) * 1000;
  const archiving = await memory(sandbox);
  await delay(REST_MS);
  const atRest = await memory(sandbox);
  for (const query of QUERIES) {
    await callBridge(sandbox.page, 'listMessages', { cacheOnly: true, allFolders: true, query });
  }
  const searching = await memory(sandbox);
  await delay(REST_AFTER_SEARCH_MS);
  const searched = await memory(sandbox);
  await sandbox.close();
  return { perThousand, archiving, atRest, searching, searched };
}

async function archived({ page }: Sandbox): Promise<number> {
  const { accounts } = await callBridge(page, 'getMailArchiveStatus');
  return accounts.reduce((sum, { downloaded }) => sum + downloaded, 0);
}
