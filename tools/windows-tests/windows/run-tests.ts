import { mkdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { File } from '@vitest/runner';
import type { TestOutcome } from '../errands.ts';
import { ask } from './ask.ts';

// Runs test files with Node for Windows. Vitest itself doesn't start there, because wine can't load its bundler's
// native part. The tests still use Vitest's own functions, so they behave as everywhere else.

const PATIENCE_MS = 180_000;
const [runner = ''] = process.argv.slice(2);

// Keeps the process alive, because tests may wait for something that doesn't.
setInterval(() => {}, 60_000);

const settings = {
  expect: { poll: { timeout: 60_000 } },
  fakeTimers: { loopLimit: 10_000, shouldClearNativeTimers: true },
  snapshotOptions: {},
};
// Most users of the program have such names, and their files are in folders with these names.
process.env.TEMP = 'C:\\users\\Анна Иванова\\Temp';
mkdirSync(process.env.TEMP, { recursive: true });

// Vitest's functions read their settings from here.
const providedContext = { patience: 120_000 };
Object.assign(globalThis, { __vitest_worker__: { config: settings, providedContext } });
// Keeps the real timers for Vitest, so that a test with fake timers doesn't stop Vitest's own waits.
const { setSafeTimers } = await import('@vitest/utils/timers');
setSafeTimers();
const { startTests } = await import('@vitest/runner');
const { getNames, getTests } = await import('@vitest/runner/utils');
const { vi } = await import('vitest');
await import('../../../tests/patient-waits.ts');

let outside: unknown[] = [];
process.on('uncaughtException', (error) => outside.push(error));
process.on('unhandledRejection', (error) => outside.push(error));

for (;;) {
  const file = await ask<string | undefined>({ nextFile: { runner } });
  if (file === undefined) break;
  outside = [];
  const [ran] = await startTests([resolve(file.replace(/ts$/, 'js'))], {
    config: {
      root: process.cwd(),
      name: undefined,
      setupFiles: [],
      passWithNoTests: false,
      testNamePattern: undefined,
      allowOnly: false,
      sequence: { seed: 0, hooks: 'stack', setupFiles: 'list' },
      chaiConfig: undefined,
      maxConcurrency: 5,
      testTimeout: PATIENCE_MS,
      hookTimeout: PATIENCE_MS,
      retry: 0,
      includeTaskLocation: undefined,
      tags: [],
      tagsFilter: undefined,
      strictTags: false,
    },
    importFile: (path) => import(pathToFileURL(path).href),
  });
  vi.useRealTimers();
  vi.restoreAllMocks();
  await ask({ report: { runner, tests: ran ? outcomes(ran) : [] } });
}
// Ends the process even if a test has left something open.
process.exit(0);

function outcomes(file: File): TestOutcome[] {
  const tests = getTests(file).map((test): TestOutcome => {
    const isRun = test.mode === 'run' && test.result?.state !== 'skip';
    // The type lacks the reason that a test gives for being skipped.
    const { note, errors = [] }: { note?: string; errors?: unknown[] } = test.result ?? {};
    return {
      name: getNames(test).slice(1).join(' > '),
      state: test.result?.state === 'pass' ? 'passed' : isRun ? 'failed' : 'skipped',
      problems: note ? [note] : errors.map(explain),
    };
  });
  const problems = [...(file.result?.errors ?? []), ...outside].map(explain);
  return problems.length > 0
    ? [...tests, { name: 'outside of its tests', state: 'failed', problems }]
    : tests;
}

function explain(failure: unknown): string {
  const { stack, diff } = failure as { stack?: string; diff?: string };
  const lines = (stack ?? String(failure)).split('\n').filter((line) => !line.includes('/node_modules/'));
  const reason = failure instanceof Error && failure.cause ? `Caused by ${explain(failure.cause)}` : '';
  return [...lines, diff ?? '', reason].join('\n').trimEnd();
}
