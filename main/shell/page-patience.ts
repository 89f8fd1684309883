import { UserError } from '../../shared/user-error.ts';
import { within } from '../kit/within.ts';

const LOAD_TIMEOUT = 30_000;
/** The news that a window has closed may come after the failures that this causes. */
const CLOSE_NOTICE_TIME = 1_000;
/** A page that does not answer in this time can't refuse to be left. */
const CLOSE_TIMEOUT = 5_000;

export const pageNotLoaded = (reason: string) =>
  new UserError(`Не удалось загрузить страницу программы (${reason}).`);

/** Settles when the page is loaded, or when its window closed: that fails whatever is under way in it. */
export async function pageLoaded(loading: Promise<unknown>, closed: Promise<unknown>): Promise<void> {
  try {
    if ((await within(LOAD_TIMEOUT, Promise.race([loading, closed]), 'late')) === 'late') {
      throw new UserError('Страница программы не загрузилась вовремя.');
    }
  } catch (error) {
    if ((await within(CLOSE_NOTICE_TIME, closed, 'late')) === 'late') throw error;
  }
}

/** False when the page refuses to be left. One that does not answer loses its window. */
export async function windowClosed(window: {
  refused: Promise<unknown>;
  closed: Promise<unknown>;
  destroy: () => Promise<unknown>;
}): Promise<boolean> {
  const refusal = window.refused.then(() => 'refused' as const);
  const answer = await within(CLOSE_TIMEOUT, Promise.race([window.closed, refusal]), 'late');
  if (answer === 'late') await window.destroy();
  return answer !== 'refused';
}
