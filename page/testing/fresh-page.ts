import { beforeEach } from 'vitest';
import '../kit/look/look.css';
import { watchInput } from '../kit/hands/watch-input.ts';

watchInput();

// Each test finds the page as a newcomer does: nothing stored, and no main process until the test gives it one.
beforeEach(() => {
  localStorage.clear();
  delete window.velmora;
});
