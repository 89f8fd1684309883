import { join } from 'node:path';
import { findChromium } from '../main/shell/linux/find-chromium.ts';
import { isSnap } from '../main/shell/linux/snap.ts';

/** Returns the program that Playwright starts as its browser. On Ubuntu it is a script that starts the snap. */
export function playwrightBrowser(): string {
  const browser = findChromium();
  return isSnap(browser) ? join(import.meta.dirname, 'snap-for-playwright.sh') : browser;
}
