import { globSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { copySources } from './copy-sources.ts';
import { doErrands, type TestOutcome } from './errands.ts';
import { prepareWindowsComputer } from './windows-computer.ts';

// `npm run test:windows` runs main process tests with Node for Windows under wine. Words after "--" select files.

/** The parts that work with files, threads and connections, where Windows differs. */
const TESTED = [
  'main/{accounts,archive,compose,kit,profile,window}/**/*.test.ts',
  'main/{mail,mailbox,changes,gmail,calendar}/**/*.test.ts',
];
const OTHERS = [
  // These tests replace Windows' own programs by a shell script.
  '**/windows-{powershell,secret}.test.ts',
  // This test only looks at the texts of a package, which are the same everywhere.
  '**/imap-library.test.ts',
];
const MAX_RUNNERS = 4;

const root = join(import.meta.dirname, '../..');
const folder = join(root, 'node_modules/.windows-tests');
const sources = join(folder, 'sources');
// Programs and threads started by tests need the preload script too. Linux's root directory is drive Z under wine.
const preload = `file:///Z:${pathToFileURL(sources).pathname}/tools/windows-tests/windows/preload.js`;
const nodeOptions = `--disable-warning=ExperimentalWarning --enable-source-maps --import=${preload}`;

const words = process.argv.slice(2);
const isChosen = (file: string) => words.length === 0 || words.some((word) => file.includes(word));
const waiting = globSync(TESTED, { cwd: root, exclude: OTHERS }).filter(isChosen);
const runnerCount = Math.min(waiting.length, MAX_RUNNERS, availableParallelism());
/** The current file of each runner. */
const running = new Map<string, string>();
const count = { passed: 0, failed: 0, skipped: 0 };

const computer = prepareWindowsComputer(folder);
await copySources(root, sources);
const errands = await doErrands({
  next(runner) {
    const file = waiting.shift();
    if (file !== undefined) running.set(runner, file);
    return file;
  },
  report,
});
try {
  await Promise.all(Array.from({ length: runnerCount }, (_, index) => keepRunning(`${index}`)));
} finally {
  await errands.close();
  computer.shutDown();
}
console.log(`\n${count.passed} passed, ${count.failed} failed, ${count.skipped} skipped`);
process.exit(count.failed > 0 || count.passed === 0 ? 1 : 0);

/** If a test crashes its whole process, the remaining files still run. */
async function keepRunning(runner: string): Promise<void> {
  while (waiting.length > 0) {
    const printed = await computer.runNode(['tools/windows-tests/windows/run-tests.js', runner], {
      cwd: sources,
      output: join(sources, `runner-${runner}.log`),
      env: { VELMORA_ERRANDS: errands.address, NODE_OPTIONS: nodeOptions },
    });
    const unfinished = running.get(runner);
    const problem = `The process ended before its tests. ${printed}`;
    if (unfinished !== undefined) {
      report(runner, [{ name: 'all of its tests', state: 'failed', problems: [problem] }]);
    } else if (waiting.length > 0) {
      throw new Error(problem);
    }
  }
}

function report(runner: string, tests: readonly TestOutcome[]): void {
  const hasFailed = tests.some(({ state }) => state === 'failed');
  console.log(`${hasFailed ? 'FAILED' : 'passed'} ${running.get(runner)}`);
  for (const { name, state, problems } of tests) {
    count[state] += 1;
    if (state !== 'passed') console.log(`  ${state}: ${name}\n${problems.join('\n').replace(/^/gm, '    ')}`);
  }
  running.delete(runner);
}
