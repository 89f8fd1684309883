/** Where a key belongs to the text or the menu that it is pressed in. */
export const KEY_OWNERS =
  'input:not([type=checkbox]), textarea, select, [contenteditable], [role=textbox], [role=menu]';

export const isCommand = ({ ctrlKey, metaKey }: KeyboardEvent) => ctrlKey || metaKey;

/**
 * On a Russian layout the key that carries a Latin letter types another one. Where the layout has Latin letters itself,
 * they stand elsewhere in some countries, and what the key says counts.
 */
export const isLetter = ({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>, letter: string) =>
  /^[a-z]$/i.test(key) ? key.toLowerCase() === letter : code === `Key${letter.toUpperCase()}`;

export const isIn = ({ target }: KeyboardEvent, places: string) =>
  target instanceof Element && target.closest(places) !== null;

/** Runs what a key is for, if it is for anything now. Answers whether the key is done with. */
export function take(event: KeyboardEvent, action: (() => unknown) | false | undefined): boolean {
  if (!action) return false;
  event.preventDefault();
  action();
  return true;
}
