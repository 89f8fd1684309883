import react from '@vitejs/plugin-react';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { findChromium } from './main/shell/linux/find-chromium.ts';
import { letterPage } from './tools/letter-page.ts';
import { pdfResources } from './tools/pdf-resources.ts';

/** A busy machine is slow, not wrong. */
const patience = { poll: { timeout: 15_000 } };

export default defineConfig({
  test: {
    reporters: ['default', './tools/test-count-reporter.ts'],
    projects: [
      {
        test: {
          name: 'main',
          environment: 'node',
          include: ['{main,shared,server,tools,tests}/**/*.test.ts'],
          exclude: ['tests/e2e/**'],
          // Real mail servers take their time on a busy machine.
          expect: patience,
          testTimeout: 90_000,
          hookTimeout: 90_000,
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
          expect: patience,
          testTimeout: 180_000,
          hookTimeout: 180_000,
        },
      },
      {
        plugins: [react(), letterPage, pdfResources],
        test: {
          name: 'page',
          include: ['page/**/*.test.{ts,tsx}'],
          setupFiles: ['page/kit/fresh-page.ts'],
          // One page at a time has the focus, which dragging and typing need. It is also faster than several.
          fileParallelism: false,
          // A busy machine takes its time to paint, too.
          expect: patience,
          testTimeout: 30_000,
          browser: {
            enabled: true,
            headless: true,
            // Runs in several work trees at once would otherwise take the same port, and meet each other's pages.
            api: { port: 20_000 + (process.pid % 10_000) },
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findChromium() } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
});
