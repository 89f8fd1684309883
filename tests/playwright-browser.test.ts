import { chromium } from 'playwright';
import { expect, onTestFinished, test, vi } from 'vitest';
import { findChromium } from '../main/shell/linux/find-chromium.ts';
import { createSnap } from './desktop/snap.ts';
import { temporaryFolder } from './owned-process.ts';
import { playwrightBrowser } from './playwright-browser.ts';

test('Playwright opens and closes a browser that is a snap', async () => {
  const folder = temporaryFolder('snap');
  onTestFinished(folder.remove);
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv('VELMORA_CHROMIUM', await createSnap(folder.path, 'chromium', `exec ${findChromium()} "$@"`));
  const browser = await chromium.launch({ executablePath: playwrightBrowser() });
  const page = await browser.newPage();
  expect(await page.evaluate('6 * 7')).toBe(42);
  await browser.close();
});
