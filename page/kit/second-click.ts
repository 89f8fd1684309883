/** The dialog or menu that is clicked on. Below all of them lies the screen itself. */
const surfaceOf = (target: EventTarget | null) =>
  target instanceof Element ? target.closest('.modal-backdrop, [role=menu]') : null;

let firstSurface: Element | null = null;
let firstButton: Element | null | undefined;

/**
 * Who clicks twice where once is enough means the same thing both times. When the first click has opened a dialog, closed it
 * or taken its button away, the second one must not press what lies there now.
 */
function keepFromOthers(event: MouseEvent): void {
  if (event.detail < 2) return;
  if (surfaceOf(event.target) === firstSurface && firstButton?.isConnected !== false) return;
  event.preventDefault();
  event.stopPropagation();
}

function press(event: MouseEvent): void {
  if (event.detail < 2) {
    firstSurface = surfaceOf(event.target);
    firstButton = event.target instanceof Element ? event.target.closest('button') : null;
  }
  keepFromOthers(event);
}

window.addEventListener('mousedown', press, { capture: true });
window.addEventListener('click', keepFromOthers, { capture: true });
window.addEventListener('dblclick', keepFromOthers, { capture: true });
