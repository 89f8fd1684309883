import { setTimeout as delay } from 'node:timers/promises';
import { heavyLetter } from '../../tests/sample-mail/heavy-letters.ts';
import { sampleAccounts } from '../../tests/sample-mail/mailboxes.ts';
import { startSandbox } from '../sandbox/sandbox.ts';
import type { Measurement } from './measurement.ts';

const LETTERS = ['marks', 'columns', 'text shadows', 'blurs'];
/** Long enough for the program to give up a letter and show its text. */
const READING_TIME = 7_000;

/**
 * Measures the longest time without a new frame in the window while letters are opened that a browser can't handle,
 * compared with an ordinary letter.
 */
export async function heavyLetters(): Promise<Measurement> {
  const { page, imap, close } = await startSandbox({ hidden: true, messages: 10 });
  const [account] = sampleAccounts;
  const messages = LETTERS.map((name) => ({ source: heavyLetter(name) }));
  await imap.addMessages(account?.email ?? '', 'INBOX', messages);
  await page.getByRole('button', { name: 'Обновить почту' }).click();
  await page.getByRole('button', { name: `heavy ${LETTERS[0]}` }).waitFor();

  // A CDP session, because Playwright mistakes the end of a letter's process for a crash of the whole page.
  const session = await page.context().newCDPSession(page);
  async function pauseWith(letter: string): Promise<number> {
    const expression = `(${longestPause})(${JSON.stringify(letter)}, ${READING_TIME})`;
    const { result } = await session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (typeof result.value !== 'number') throw new Error(`${letter}: ${result.description}`);
    return result.value;
  }
  const yardstick = await pauseWith('План выставки');
  let value = 0;
  for (const name of LETTERS) value = Math.max(value, await pauseWith(`heavy ${name}`));
  await Promise.race([close(), delay(READING_TIME)]);
  return { name: 'longest pause of the window while a hostile letter is open', value, yardstick, goal: 500 };
}

/** Runs in the page: opens the letter and watches the window's frames. */
async function longestPause(letter: string, time: number): Promise<number> {
  const rows = [...document.querySelectorAll<HTMLElement>('.message-row-open')];
  const row = rows.find((button) => (button.ariaLabel ?? button.textContent).includes(letter));
  if (!row) throw new Error('The letter is not in the list');
  row.click();
  const start = performance.now();
  let longest = 0;
  for (let last = start; last - start < time; ) {
    await new Promise(requestAnimationFrame);
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }
  return longest;
}
