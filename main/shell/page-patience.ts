import { UserError } from '../../shared/user-error.ts';
import { waitAtMost } from '../kit/waiting/wait-at-most.ts';

const LOAD_TIMEOUT = 30_000;
/** The event of a closed window may arrive after the errors that it causes. */
const CLOSE_NOTICE_TIME = 1_000;
/** A page that doesn't answer within this time can't refuse to close. */
const CLOSE_TIMEOUT = 5_000;

export const pageNotLoaded = (reason: string) =>
  new UserError(`Не удалось загрузить страницу программы (${reason}).`);

/** Resolves when the page is loaded, or when its window has closed, which makes all pending steps fail. */
export async function pageLoaded(loading: Promise<unknown>, closed: Promise<unknown>): Promise<void> {
  try {
    if ((await waitAtMost(LOAD_TIMEOUT, Promise.race([loading, closed]), 'late')) === 'late') {
      throw new UserError('Страница программы не загрузилась вовремя.');
    }
  } catch (error) {
    if ((await waitAtMost(CLOSE_NOTICE_TIME, closed, 'late')) === 'late') throw error;
  }
}

/** Returns false if the page refuses to close. If it doesn't answer, its window is destroyed. */
export async function windowClosed(window: {
  refused: Promise<unknown>;
  closed: Promise<unknown>;
  destroy: () => Promise<unknown>;
}): Promise<boolean> {
  const refusal = window.refused.then(() => 'refused' as const);
  const answer = await waitAtMost(CLOSE_TIMEOUT, Promise.race([window.closed, refusal]), 'late');
  if (answer === 'late') await window.destroy();
  return answer !== 'refused';
}
