/**
 * Remembers the focused control's position among the enabled ones and, when that control is
 * removed, focuses whichever now stands there.
 */
const CONTROLS = ':is(button, input, select, textarea, a[href]):not(:disabled)';
const controlsOf = (part: Element) => [...part.querySelectorAll<HTMLElement>(CONTROLS)];

/** When the control that has the focus disappears, the one that took its place gets it. */
export function keepFocusInPlace(part: HTMLElement): () => void {
  let focused: Element | undefined;
  let position = 0;
  const watching = new AbortController();
  part.addEventListener(
    'focusin',
    ({ target }) => {
      focused = target as Element;
      position = controlsOf(part).indexOf(target as HTMLElement);
    },
    { signal: watching.signal },
  );
  const observer = new MutationObserver(() => {
    // Focus that has already moved to another element is left alone.
    if (!focused || focused.isConnected || document.activeElement !== document.body) return;
    const controls = controlsOf(part);
    // If the last of three goes, position 2 is empty and the new last one is taken.
    (controls[position] ?? controls.at(-1))?.focus();
  });
  observer.observe(part, { childList: true, subtree: true });
  return () => {
    watching.abort();
    observer.disconnect();
  };
}
