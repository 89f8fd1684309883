/** Tells when the user presses in a letter. Its frame alone hears the press; the page only loses the focus to it. */
export function whenFrameIsEntered(tell: () => void, signal: AbortSignal): void {
  window.addEventListener(
    'blur',
    () => {
      if (document.activeElement instanceof HTMLIFrameElement) tell();
    },
    { signal },
  );
}
