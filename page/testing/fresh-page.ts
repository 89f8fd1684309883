import { beforeEach } from 'vitest';
import '../kit/look.css';
import { keepFocus } from '../kit/focus-keeper.ts';
import { takePressesOnce } from '../kit/single-press.ts';

takePressesOnce();
keepFocus();

// Each test finds the page as a newcomer does: nothing stored, and no main process until the test gives it one.
beforeEach(() => {
  localStorage.clear();
  delete window.velmora;
});
