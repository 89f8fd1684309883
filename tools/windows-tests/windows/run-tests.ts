import { mkdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { File } from '@vitest/runner';
import type { TestOutcome } from '../errands.ts';
import { ask } from './ask.ts';

// Runs test files under Windows' Node. Vitest itself doesn't start there, because its bundler has no part that wine can
// load. The functions that the tests call are its own all the same: a test means here what it means everywhere.

const PATIENCE_MS = 180_000;
const [runner = ''] = process.argv.slice(2);

// Tests may wait for what by itself keeps no process running.
setInterval(() => {}, 60_000);

const settings = {
  expect: { poll: { timeout: 60_000 } },
  fakeTimers: { loopLimit: 10_000, shouldClearNativeTimers: true },
  snapshotOptions: {},
};
// Most of our users have such names, and their files lie below them.
process.env.TEMP = 'C:\\users\\Анна Иванова\\Temp';
mkdirSync(process.env.TEMP, { recursive: true });

// Vitest's functions look for their settings here.
Object.assign(globalThis, { __vitest_worker__: { config: settings } });
// Otherwise a test with a clock of its own would also stop the waits around it.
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
// What a test left open must not keep the process.
process.exit(0);

function outcomes(file: File): TestOutcome[] {
  const tests = getTests(file).map((test): TestOutcome => {
    const isRun = test.mode === 'run' && test.result?.state !== 'skip';
    // Its type lacks the reason that a test gives for being skipped.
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
