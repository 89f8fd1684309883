/** The dialog or menu that is clicked on. Below all of them lies the screen itself. */
const surfaceOf = (target: EventTarget | null) =>
  target instanceof Element ? target.closest('.modal-backdrop, [role=menu]') : null;

let firstSurface: Element | null = null;

/**
 * Who clicks twice where once is enough means the same thing both times. When the first click has opened a dialog or closed
 * it, the second one must not press what lies there now.
 */
function keepFromOthers(event: MouseEvent): void {
  if (event.detail < 2 || surfaceOf(event.target) === firstSurface) return;
  event.preventDefault();
  event.stopPropagation();
}

function press(event: MouseEvent): void {
  if (event.detail < 2) firstSurface = surfaceOf(event.target);
  keepFromOthers(event);
}

window.addEventListener('mousedown', press, { capture: true });
window.addEventListener('click', keepFromOthers, { capture: true });
window.addEventListener('dblclick', keepFromOthers, { capture: true });
