/**
 * Calls `tell` when the user clicks into a letter. The click itself stays in the letter's frame; the page only loses
 * the focus.
 */
export function whenFrameIsEntered(tell: () => void, signal: AbortSignal): void {
  window.addEventListener(
    'blur',
    () => {
      if (document.activeElement instanceof HTMLIFrameElement) tell();
    },
    { signal },
  );
}
