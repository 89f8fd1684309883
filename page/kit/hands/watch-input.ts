import { keepFocus } from './kept-focus.ts';
import { takePressesOnce } from './single-press.ts';
import { followPresses } from './steady-while-pressed.ts';

/** Handles pointer and keyboard for the whole page. Called once at the start. */
export function watchInput(): void {
  takePressesOnce();
  followPresses();
  keepFocus();
}
