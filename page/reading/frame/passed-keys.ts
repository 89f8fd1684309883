import type { PressedKey } from './messages.ts';

// The frame passes on only these keys, and the page takes no others from it: a letter may have taken over its process.

/** A key that leads to another letter. */
export const isLetterKey = ({ key, ctrlKey, metaKey, altKey, shiftKey }: PressedKey) =>
  !(ctrlKey || metaKey || altKey || shiftKey) && (key === 'ArrowLeft' || key === 'ArrowRight');

/** A key that means the whole window. */
export const isPageKey = ({ key, ctrlKey, metaKey }: PressedKey) =>
  key === '=' || key === 'F6' || ctrlKey || metaKey;
