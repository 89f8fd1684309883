import { keepFocus } from './kept-focus.ts';
import { takePressesOnce } from './single-press.ts';
import { followPresses } from './steady-while-pressed.ts';

/** All that the page knows of its user's hands, wherever they are on it. Called once, when it starts. */
export function followHands(): void {
  takePressesOnce();
  followPresses();
  keepFocus();
}
