import { archiveDownload } from './archive-download.ts';
import { archiveStore } from './archive-store.ts';
import { firstPage } from './first-page.ts';
import { selectInLongList } from './long-list.ts';
import { oneMoreChange, queuedProfileSize } from './queued-changes.ts';
import { readingPause } from './reading-pause.ts';
import { startToFirstPage } from './start.ts';
import { typeInBlocks, typeInPlainText } from './typing.ts';

/** One line of the table, in milliseconds. */
export type Measurement = { name: string; value: number; yardstick?: number };

const measurements: (() => Promise<Measurement | Measurement[]>)[] = [
  startToFirstPage,
  firstPage,
  readingPause,
  oneMoreChange,
  queuedProfileSize,
  selectInLongList,
  typeInBlocks,
  typeInPlainText,
  archiveStore,
  archiveDownload,
];

// `npm run bench start` measures only what has "start" in the name of its function.
const wanted = process.argv[2]?.toLowerCase() ?? '';
const rows = [];
for (const measure of measurements.filter(({ name }) => name.toLowerCase().includes(wanted))) {
  for (const { name, value, yardstick } of [await measure()].flat()) {
    rows.push({
      what: name,
      'Velmora, ms': Math.round(value),
      'yardstick, ms': yardstick === undefined ? '' : Math.round(yardstick),
      times: yardstick === undefined ? '' : Number((value / yardstick).toFixed(2)),
    });
  }
}
console.table(rows);
process.exit();
