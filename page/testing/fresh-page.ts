import { beforeEach } from 'vitest';
import '../kit/look/look.css';
import { followHands } from '../kit/hands/follow-hands.ts';

followHands();

// Each test finds the page as a newcomer does: nothing stored, and no main process until the test gives it one.
beforeEach(() => {
  localStorage.clear();
  delete window.velmora;
});
