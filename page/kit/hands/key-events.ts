/** Elements that use keys themselves. */
export const KEY_OWNERS =
  'input:not([type=checkbox]), textarea, select, [contenteditable], [role=textbox], [role=menu]';

export const isCommand = ({ ctrlKey, metaKey }: KeyboardEvent) => ctrlKey || metaKey;

/**
 * On a Russian layout `key` is a Cyrillic letter, so the position of the key counts. On Latin layouts `key` counts,
 * because letters have different positions.
 */
export const isLetter = ({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>, letter: string) =>
  /^[a-z]$/i.test(key) ? key.toLowerCase() === letter : code === `Key${letter.toUpperCase()}`;

export const isIn = ({ target }: KeyboardEvent, places: string) =>
  target instanceof Element && target.closest(places) !== null;

/** Runs the action of a key, if there is one, and returns whether the key was used. */
export function take(event: KeyboardEvent, action: (() => unknown) | false | undefined): boolean {
  if (!action) return false;
  event.preventDefault();
  action();
  return true;
}
