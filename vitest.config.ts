import './tools/own-node.mjs';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { playwrightBrowser } from './tests/playwright-browser.ts';
import { framePages } from './tools/page-build/frame-pages.ts';
import { pdfResources } from './tools/page-build/pdf-resources.ts';

/**
 * A busy machine is slow, not wrong: what must come is waited for, and only a test that will never end is ended.
 * `vi.waitFor` and `vi.waitUntil` get the same patience in a file of their own.
 */
const patience = patienceOf(120_000);
/** Somebody who runs a test of the page by hand is just changing it, and wants to hear soon what is wrong. */
const patienceWithPages = process.env.npm_lifecycle_event === 'test' ? patience : patienceOf(5_000);

function patienceOf(timeout: number) {
  return {
    expect: { poll: { timeout } },
    provide: { patience: timeout },
    testTimeout: 3 * timeout,
    hookTimeout: 360_000,
  };
}

const patientWaits = 'tests/patient-waits.ts';

/**
 * Threads that are started from TypeScript each bring Node's translator, which is WebAssembly. Where V8 replaces its
 * wrappers after many calls, it now and then ends the whole process ("Check failed: jit_page"). So it never does.
 */
const execArgv = ['--wasm-wrapper-tiering-budget=1000000000'];

/**
 * The threads and programs that tests start again and again find their TypeScript translated, which is half the time that
 * they take to start.
 */
process.env.NODE_COMPILE_CACHE ??= join(import.meta.dirname, 'node_modules/.cache/velmora');

/**
 * Every state of the packages has a cache of its own. Vitest would delete a common one after a change, while it is
 * already in use, and would then find no tests.
 */
const packages = join(import.meta.dirname, 'node_modules');
const packagesChanged = statSync(join(packages, '.package-lock.json')).mtimeMs;

export default defineConfig({
  test: {
    globalSetup: 'tests/own-temporary-folder.ts',
    reporters: ['default', './tools/test-count-reporter.ts'],
    // From the second run on only what has changed is translated, and a single test file starts in half the time.
    experimental: {
      fsModuleCache: true,
      fsModuleCachePath: join(packages, `.cache/vitest-${packagesChanged}`),
    },
    projects: [
      {
        test: {
          name: 'main',
          environment: 'node',
          include: ['{main,shared,server,tools,tests}/**/*.test.ts'],
          exclude: ['tests/e2e/**'],
          setupFiles: [patientWaits],
          execArgv,
          ...patience,
        },
      },
      {
        test: {
          name: 'e2e',
          environment: 'node',
          include: ['tests/e2e/**/*.test.ts'],
          // A program with its window and servers keeps two processors busy. They start when the short tests are done.
          maxWorkers: '50%',
          sequence: { groupOrder: 1 },
          setupFiles: [patientWaits],
          ...patience,
        },
      },
      {
        plugins: [react(), framePages, pdfResources],
        test: {
          name: 'page',
          include: ['page/**/*.test.{ts,tsx}'],
          setupFiles: [patientWaits, 'page/testing/fresh-page.ts'],
          ...patienceWithPages,
          browser: {
            enabled: true,
            headless: true,
            // One page at a time has the focus, which dragging and typing need. It is also faster than several. The same
            // setting outside of "browser" would let the pages begin only when all other tests are done.
            fileParallelism: false,
            // Runs in several work trees at once would otherwise take the same port, and meet each other's pages.
            api: { port: 20_000 + (process.pid % 10_000) },
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: playwrightBrowser() } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
});
