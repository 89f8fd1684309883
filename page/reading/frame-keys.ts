/** Lets the shortcuts of the page work while the focus is in a letter. */
export function forwardFrameKeys(frame: HTMLIFrameElement, letter: Document, signal: AbortSignal): void {
  letter.addEventListener(
    'keydown',
    (event) => {
      const target = receiver(frame, event);
      if (!target) return;
      if (!target.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault();
    },
    { signal },
  );
}

function receiver(frame: HTMLIFrameElement, event: KeyboardEvent): EventTarget | undefined {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
  const isPlain = !(ctrlKey || metaKey || altKey || shiftKey || event.defaultPrevented || event.isComposing);
  if (isPlain && (key === 'ArrowLeft' || key === 'ArrowRight')) return frame;
  return key === '=' || key === 'F6' || ctrlKey || metaKey ? document : undefined;
}
