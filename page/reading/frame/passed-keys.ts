import type { PressedKey } from './messages.ts';

// Both sides of the frame let only these keys pass, because a letter may have taken over the frame's process.

/** Returns whether a key leads to another letter or, as Space does, through this one. */
export const isLetterKey = ({ key, ctrlKey, metaKey, altKey, shiftKey }: PressedKey) =>
  !(ctrlKey || metaKey || altKey) && (key === ' ' || (!shiftKey && /^Arrow(Left|Right)$/.test(key)));

/** Returns whether a key is meant for the whole window. */
export const isPageKey = ({ key, ctrlKey, metaKey }: PressedKey) =>
  key === '=' || key === 'F6' || ctrlKey || metaKey;
