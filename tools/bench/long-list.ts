import type { Page } from 'playwright';
import type { Measurement } from './measurement.ts';
import { median } from './median.ts';
import { measureInPage } from './page-in-browser.ts';

const ROWS = 5000;
const RUNS = 15;

/** Measures painting the selection of all rows in a long list, compared with a list of one screen. */
export function selectInLongList(): Promise<Measurement> {
  return measureInPage(async (open) => {
    const measure = async (rows: number) => {
      const page = await open({ rows });
      await page.locator('.message-row').first().waitFor();
      return selectionTime(page);
    };
    const yardstick = await measure(10);
    return { name: `selection in a list of ${ROWS} rows`, value: await measure(ROWS), yardstick, goal: 16 };
  });
}

async function selectionTime(page: Page): Promise<number> {
  const times = await page.evaluate(async (runs) => {
    const row = document.querySelector<HTMLElement>('.message-row button');
    const press = (key: string, ctrlKey: boolean) =>
      row?.dispatchEvent(
        new KeyboardEvent('keydown', { key, code: 'KeyA', ctrlKey, bubbles: true, cancelable: true }),
      );
    const times: number[] = [];
    row?.focus();
    for (let run = 0; run < runs; run += 1) {
      press('Escape', false);
      await new Promise((resolve) => setTimeout(resolve, 300));
      times.push(await window.paintTime(() => press('a', true)));
    }
    return times;
  }, RUNS);
  return Math.round(median(times));
}
