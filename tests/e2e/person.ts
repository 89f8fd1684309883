import { setTimeout as pause } from 'node:timers/promises';
import type { Locator, Page } from 'playwright';

const KEY_MS = 25;
const PRESS_MS = 60;
const PATIENCE_MS = 60_000;

/** The letters of a Russian keyboard in the order of its rows; the Latin keys in the same places are below. */
const RUSSIAN_LETTERS = 'йцукенгшщзхъфывапролджэячсмитьбюё';
const KEYS_BELOW = "QWERTYUIOP[]ASDFGHJKL;'ZXCVBNM,.`";
const SIGN_KEYS: Record<string, string> = {
  '[': 'BracketLeft',
  ']': 'BracketRight',
  ';': 'Semicolon',
  "'": 'Quote',
  ',': 'Comma',
  '.': 'Period',
  '`': 'Backquote',
};

/**
 * Acts like a user with mouse and keyboard: only visible elements can be clicked, and typed text goes to the element that has
 * the focus:
 *
 *     const person = personAt(app.page);
 *     await person.click(page.getByRole('button', { name: 'Написать' }));
 *     await person.type('anna@example.test');
 *     await person.press('Tab', 'Tab');
 *     await person.write(page.getByLabel('Тема'), 'Монтаж');   // replaces the present text
 */
export function personAt(page: Page) {
  const { keyboard, mouse } = page;
  const session = page.context().newCDPSession(page);
  session.catch(() => {});

  async function point(target: Locator, atStart = false): Promise<void> {
    const { x, y, width, height } = await visiblePlace(target);
    await mouse.move(x + (atStart ? 14 : width / 2), y + height / 2, { steps: 4 });
  }

  async function click(target: Locator, options: ClickOptions = {}): Promise<void> {
    const { button = 'left', times = 1, atStart } = options;
    await point(target, atStart);
    await pause(PRESS_MS);
    for (let clickCount = 1; clickCount <= times; clickCount++) {
      await mouse.down({ button, clickCount });
      await pause(PRESS_MS);
      await mouse.up({ button, clickCount });
    }
    await pause(PRESS_MS);
  }

  async function press(...keys: string[]): Promise<void> {
    for (const key of keys) {
      await keyboard.press(key, { delay: KEY_MS });
      await pause(KEY_MS);
    }
  }

  /** Presses the key of a Russian letter, which Playwright doesn't know. */
  async function pressLetter(letter: string): Promise<void> {
    const below = KEYS_BELOW[RUSSIAN_LETTERS.indexOf(letter.toLowerCase())] ?? '';
    const code = SIGN_KEYS[below] ?? `Key${below}`;
    const stroke = { key: letter, code, modifiers: letter === letter.toLowerCase() ? 0 : 8 };
    await (await session).send('Input.dispatchKeyEvent', { type: 'keyDown', text: letter, ...stroke });
    await pause(KEY_MS);
    await (await session).send('Input.dispatchKeyEvent', { type: 'keyUp', ...stroke });
  }

  async function type(text: string): Promise<void> {
    for (const character of text) {
      if (character === '\t') await press('Tab');
      else if (RUSSIAN_LETTERS.includes(character.toLowerCase())) await pressLetter(character);
      else await keyboard.type(character, { delay: KEY_MS });
      await pause(KEY_MS);
    }
  }

  return {
    point,
    click,
    press,
    type,
    /** Clicks into a field and replaces its text. */
    async write(field: Locator, text: string): Promise<void> {
      await click(field);
      await press('Control+a');
      await type(text);
    },
    /** Opens a selection list and chooses an entry by typing its text. */
    async choose(list: Locator, entry: string): Promise<void> {
      await click(list);
      await type(entry);
      await press('Enter');
      const chosen = await list.evaluate((element: HTMLSelectElement) => element.selectedOptions[0]?.text);
      if (!chosen?.startsWith(entry)) throw new Error(`"${chosen}" was chosen instead of "${entry}"`);
    },
  };
}
type ClickOptions = {
  button?: 'left' | 'right';
  times?: number;
  /** Clicks at the start, where date fields have the day. */
  atStart?: boolean;
};

/**
 * Waits until an element stands still and its middle is visible. If that never happens, the error names the element
 * that covers it.
 */
async function visiblePlace(target: Locator) {
  const deadline = Date.now() + PATIENCE_MS;
  let problem = '';
  let seen = '';
  while (Date.now() < deadline) {
    await target.scrollIntoViewIfNeeded({ timeout: PATIENCE_MS });
    const box = await target.boundingBox();
    const place = JSON.stringify(box);
    problem = await target.evaluate(whatCovers, undefined, { timeout: PATIENCE_MS });
    if (box && place === seen && !problem) return box;
    seen = place;
    await pause(50);
  }
  throw new Error(`${target} can't be clicked: ${problem || 'it moves'}`);
}

function whatCovers(element: Element): string {
  const { left, top, width, height } = element.getBoundingClientRect();
  const hit = element.ownerDocument.elementFromPoint(left + width / 2, top + height / 2);
  if (element.matches(':disabled, [aria-disabled=true]')) return 'it is disabled';
  // A click on a label reaches its control.
  const isHit = hit && (element.contains(hit) || (element as HTMLInputElement).labels?.[0]?.contains(hit));
  return isHit ? '' : `${hit?.outerHTML.slice(0, 200) ?? 'nothing'} is in its place`;
}
