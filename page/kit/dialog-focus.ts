import { FIELDS, firstControl, isFocusLost } from './focus.ts';

const TYPED_INTO = 'textarea, select, input:not([type=checkbox], [type=radio], [type=file])';

/** Where the keyboard is in each open dialog, also while another one stands over it. */
const lastControls = new WeakMap<HTMLElement, { control: HTMLElement; restore: () => void }>();

/** For when the dialog over this one closes. What that one was opened with may have been disabled at the time. */
export function focusAgain(dialog: HTMLElement): void {
  const last = lastControls.get(dialog);
  last?.control.focus();
  // A button that asked before it acts is disabled until it is done.
  if (last?.control.matches(':disabled')) last.restore();
  else if (isFocusLost()) firstControl(dialog)?.focus();
}

const controlsIn = (place: Element) => [...place.querySelectorAll<HTMLElement>(`button, a[href], ${FIELDS}`)];
const isUsable = (control: HTMLElement) =>
  !control.matches(':disabled') && control.checkVisibility({ visibilityProperty: true });

/**
 * Finds the keyboard a place when the control that it was in is taken away. One that is disabled for a while, such as a
 * button that loads something, gets the focus back. When it is gone for good, as in a deleted row, the next one near it gets
 * it. Otherwise the keys would reach nothing. A control that is still there has lost the focus by the user's will.
 */
export function keepFocusNear(dialog: HTMLElement): () => void {
  let last: { control: HTMLElement; places: Element[]; controls: HTMLElement[] } | undefined;
  let isTaken = false;

  function remember(control: Element | null) {
    last = undefined;
    isTaken = false;
    lastControls.delete(dialog);
    if (!(control instanceof HTMLElement) || control === dialog || !dialog.contains(control)) return;
    lastControls.set(dialog, { control, restore });
    const places: Element[] = [];
    for (let place = control.parentElement; place && dialog.contains(place); place = place.parentElement) {
      places.push(place);
    }
    last = { control, places, controls: controlsIn(dialog) };
  }

  function restore() {
    if (!last || !isFocusLost()) return;
    const { control, places, controls } = last;
    if (control.isConnected) {
      if (!isUsable(control)) isTaken = true;
      else if (isTaken) control.focus();
      return;
    }
    const place = places.find((one) => one.isConnected && controlsIn(one).length > 0);
    if (!(place instanceof HTMLElement)) return;
    // Who was typing, and didn't start what disabled the field, may still do so: the next key must neither press a button
    // nor write into another field.
    if (!isTaken && control.matches(TYPED_INTO)) {
      place.tabIndex = -1;
      return place.focus();
    }
    // While all of them are disabled, it waits for the next change.
    controlsNear(control, place, controls).find(isUsable)?.focus();
  }

  const observer = new MutationObserver(restore);
  observer.observe(dialog, { childList: true, subtree: true, attributeFilter: ['disabled'] });
  dialog.addEventListener('focusin', () => remember(document.activeElement));
  // A press beside all controls takes the focus away on purpose. The second one of a double click only meets a control
  // that the first has disabled.
  dialog.addEventListener('mouseup', ({ detail }) => detail < 2 && remember(document.activeElement));
  return () => observer.disconnect();
}

/**
 * The controls of a place from which one was taken away, the one where the keyboard should go on first. `before` are those of
 * the dialog when it was still there.
 */
function controlsNear(gone: HTMLElement, place: HTMLElement, before: readonly HTMLElement[]): HTMLElement[] {
  const isNear = (other: HTMLElement) => place.contains(other);
  const index = before.indexOf(gone);
  const following = before.slice(index + 1).filter(isNear);
  // After the last row of a list comes the one before it, from its beginning.
  const previous = before.slice(0, index).findLast(isNear);
  const rows = place.matches('ul, ol, [role="list"]') ? [...place.children] : [];
  const row = rows.find((child) => previous && child.contains(previous));
  const firsts = [row, place].flatMap((part) => (part && firstControl(part)) ?? []);
  return [...following, ...firsts, ...controlsIn(place)];
}
