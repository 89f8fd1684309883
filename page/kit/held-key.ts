let pressedOn: EventTarget | null = null;

/**
 * A key that is held down a little long repeats itself. When its first press has moved the focus, as by saving and closing a
 * dialog, the others must not press what has the focus now, such as the button that opens the dialog again.
 */
function keepFromOthers(event: KeyboardEvent): void {
  if (!event.repeat) pressedOn = event.target;
  if (event.target === pressedOn || (event.key !== 'Enter' && event.key !== 'Escape')) return;
  // In a text they only make more lines.
  if (event.key === 'Enter' && event.target instanceof HTMLTextAreaElement) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

window.addEventListener('keydown', keepFromOthers, { capture: true });
