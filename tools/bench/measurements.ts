import { archiveDownload } from './archive-download.ts';
import { archiveGrowth } from './archive-growth.ts';
import { archiveSearch } from './archive-search.ts';
import { archiveStore } from './archive-store.ts';
import { archiveWrites } from './archive-writes.ts';
import { firstPage } from './first-page.ts';
import { gmailRequests } from './gmail-requests.ts';
import { heavyLetters } from './heavy-letters.ts';
import { idleProcessorTime } from './idle.ts';
import { idleLine } from './idle-line.ts';
import { selectInLongList } from './long-list.ts';
import type { Measurement } from './measurement.ts';
import { oneMoreChange, queuedProfileSize } from './queued-changes.ts';
import { readingPause } from './reading-pause.ts';
import { startToFirstList } from './start.ts';
import { typeInBlocks, typeInPlainText } from './typing.ts';
import { workingDay } from './working-day.ts';

type Measure = () => Promise<Measurement | Measurement[]>;

const quick: Measure[] = [
  startToFirstList,
  firstPage,
  gmailRequests,
  readingPause,
  heavyLetters,
  oneMoreChange,
  queuedProfileSize,
  selectInLongList,
  typeInBlocks,
  typeInPlainText,
  archiveStore,
  archiveSearch,
  archiveDownload,
  archiveWrites,
];
/** These run only by name. The time is in minutes. */
const long: { measure: Measure; minutes: number }[] = [
  { measure: archiveGrowth, minutes: 10 },
  { measure: idleProcessorTime, minutes: 12 },
  { measure: idleLine, minutes: 22 },
  { measure: workingDay, minutes: 42 },
];

// `npm run bench start` runs only the measurements with "start" in their function's name.
const wanted = process.argv[2]?.toLowerCase();
const all = [...quick, ...long.map(({ measure }) => measure)];
const chosen = wanted === undefined ? quick : all.filter(({ name }) => name.toLowerCase().includes(wanted));
if (chosen.length === 0) {
  console.error(`No measurement has "${wanted}" in its name. There are:`);
  for (const { name } of all) console.error(`  ${name}`);
  process.exit(1);
}
printLine('what', 'Velmora', 'yardstick', 'times', 'at most', 'met');
for (const measure of chosen) {
  for (const { name, value, unit = 'ms', yardstick, goal } of [await measure()].flat()) {
    const figure = (amount?: number) => (amount === undefined ? '' : `${Math.round(amount)} ${unit}`);
    printLine(
      name,
      figure(value),
      figure(yardstick),
      yardstick === undefined ? '' : (value / yardstick).toFixed(2),
      figure(goal),
      goal === undefined ? '' : value <= goal ? 'yes' : 'NO',
    );
  }
}
if (wanted === undefined) {
  console.log('\nThese take longer:');
  for (const { measure, minutes } of long)
    console.log(`  npm run bench ${measure.name}  # ${minutes} minutes`);
}
process.exit();

function printLine(name: string, ...figures: string[]): void {
  console.log(name.padEnd(68) + figures.map((figure) => figure.padStart(14)).join(''));
}
