import type { PressedKey } from './messages.ts';

// The frame passes on only these keys, and the page accepts no others, because a letter may have taken over the
// frame's process.

/** Returns whether a key leads to another letter. */
export const isLetterKey = ({ key, ctrlKey, metaKey, altKey, shiftKey }: PressedKey) =>
  !(ctrlKey || metaKey || altKey || shiftKey) && (key === 'ArrowLeft' || key === 'ArrowRight');

/** Returns whether a key is meant for the whole window. */
export const isPageKey = ({ key, ctrlKey, metaKey }: PressedKey) =>
  key === '=' || key === 'F6' || ctrlKey || metaKey;
