import { FIELDS, firstControl, topDialog } from './focus.ts';

const TYPED_INTO = 'textarea, select, input:not([type=checkbox], [type=radio], [type=file])';

/** Where the keyboard was: a control, the parts of the page around it, and what else was in its dialog. */
type Place = { control: HTMLElement; parts: HTMLElement[]; controls: HTMLElement[]; wasDisabled?: boolean };

/** The last place in each dialog, also while another stands over it, and the one on the screen below them. */
const places = new WeakMap<Element, Place>();

/**
 * The control that a press or a Tab is giving the focus to. Until it has it, the focus is nowhere, and whoever took it for
 * lost would pull the keyboard back from where the user goes.
 */
let destination: Element | null = null;

/** What has the focus, or is about to get it. */
export const focusedControl = (): Element | null => destination ?? document.activeElement;

/**
 * Nothing has the focus, or only the dialog as a whole, after a press beside its controls. A control that was disabled just
 * now still has it until the screen is drawn.
 */
export const isFocusLost = (): boolean =>
  !destination && (!document.activeElement || document.activeElement.matches('body, dialog, :disabled'));

/**
 * Gives the focus back to a control that was disabled for a while, such as a button that loads something. In a dialog, what
 * stands near a control that is gone gets it. Otherwise the keys would reach nothing.
 */
export function keepFocus(): void {
  const note = () => remember(document.activeElement);
  // Before anybody else hears of it.
  const first = { capture: true };
  const arrive = ({ target }: FocusEvent) => {
    destination = null;
    if (!(target instanceof HTMLDialogElement)) note();
  };
  const leave = ({ relatedTarget }: FocusEvent) => {
    destination = relatedTarget instanceof Element ? relatedTarget : null;
    // It may be gone or disabled before it is reached.
    if (destination) setTimeout(() => (destination = null));
  };
  document.addEventListener('focusin', arrive, first);
  document.addEventListener('focusout', leave, first);
  // A press beside all controls takes the focus away on purpose. The second one of a double click only meets a control
  // that the first has disabled.
  document.addEventListener('mouseup', ({ detail }) => detail < 2 && note());
  const observer = new MutationObserver(restore);
  observer.observe(document.body, { childList: true, subtree: true, attributeFilter: ['disabled'] });
}

function remember(control: Element | null): void {
  const dialog = topDialog();
  const layer = dialog ?? document.body;
  places.delete(layer);
  if (!(control instanceof HTMLElement) || control === layer || !layer.contains(control)) return;
  const parts: HTMLElement[] = [];
  for (let part = control.parentElement; part && part !== layer.parentElement; part = part.parentElement) {
    parts.push(part);
  }
  places.set(layer, { control, parts, controls: dialog ? controlsIn(dialog) : [] });
}

function restore(changes: MutationRecord[]): void {
  if (!isFocusLost()) return;
  const dialog = topDialog();
  const place = places.get(dialog ?? document.body);
  if (!place) return;
  const { control, wasDisabled } = place;
  if (!control.isConnected) {
    if (dialog) focusNear(place);
  } else if (isUsable(control)) {
    // The browser returns it only when dialogs close one by one. Otherwise the user has taken it away.
    if (wasDisabled || changes.some(isClosing)) control.focus({ preventScroll: true });
  } else if (dialog && wasDisabled && changes.some(isEnabling)) {
    // What it waited for is over, and this one stays disabled.
    if (!rests(control, control.parentElement)) firstControl(control.closest('section') ?? dialog)?.focus();
  } else place.wasDisabled = true;
}

const isClosing = ({ removedNodes }: MutationRecord) =>
  [...removedNodes].some((node) => node instanceof HTMLDialogElement);

const isEnabling = ({ target, attributeName }: MutationRecord) =>
  attributeName === 'disabled' && target instanceof Element && !target.matches(':disabled');

const controlsIn = (part: Element) => [...part.querySelectorAll<HTMLElement>(`button, a[href], ${FIELDS}`)];
const isUsable = (control: HTMLElement) =>
  !control.matches(':disabled') && control.checkVisibility({ visibilityProperty: true });

function focusNear({ control, parts, controls, wasDisabled }: Place): void {
  const part = parts.find((one) => one.isConnected && controlsIn(one).length > 0);
  if (!part) return;
  if (rests(control, part, !wasDisabled)) return;
  // While all of them are disabled, it waits for the next change.
  controlsNear(control, part, controls).find(isUsable)?.focus();
}

/**
 * The next key of somebody who was typing must neither press a button nor write into another field, and beside a letter a
 * second Enter must not send it. Then the part around has the focus, from where Tab goes on.
 */
function rests(control: HTMLElement, part: HTMLElement | null, wasTyping = false): boolean {
  const isCareful = (wasTyping && control.matches(TYPED_INTO)) || part?.closest('[data-focus-rests]');
  if (!part || !isCareful) return false;
  part.tabIndex = -1;
  part.focus({ preventScroll: true, focusVisible: false });
  return true;
}

/** The controls of a part from which one was taken away, the one where the keyboard should go on first. */
function controlsNear(gone: HTMLElement, part: HTMLElement, before: readonly HTMLElement[]): HTMLElement[] {
  const isNear = (other: HTMLElement) => part.contains(other);
  const index = before.indexOf(gone);
  const following = before.slice(index + 1).filter(isNear);
  // After the last row of a list comes the one before it, from its beginning.
  const previous = before.slice(0, index).findLast(isNear);
  const rows = part.matches('ul, ol, [role="list"]') ? [...part.children] : [];
  const row = rows.find((child) => previous && child.contains(previous));
  const firsts = [row, part].flatMap((place) => (place && firstControl(place)) ?? []);
  return [...following, ...firsts, ...controlsIn(part)];
}
