import { FIELDS, firstControl, isHidden, topDialog } from './focus.ts';

const TYPED_INTO = 'textarea, select, input:not([type=checkbox], [type=radio], [type=file])';

/** The last focused control, its ancestors, and the other controls of its dialog. */
type Place = { control: HTMLElement; parts: HTMLElement[]; controls: HTMLElement[]; wasDisabled?: boolean };

/** The last place in each open dialog and on the page below them. */
const places = new WeakMap<Element, Place>();

/**
 * The control that a click or the Tab key is about to focus. For a moment nothing is focused, and without this the
 * focus would count as lost and be moved back.
 */
let destination: Element | null = null;

/** The focused control, or the one that is about to be. */
export const focusedControl = (): Element | null => destination ?? document.activeElement;

/**
 * Whether nothing or only the dialog itself has the focus, as after a click beside its controls. A control that was
 * just disabled keeps it until the next frame.
 */
export const isFocusLost = (): boolean =>
  !destination && (!document.activeElement || document.activeElement.matches('body, dialog, :disabled'));

/**
 * Returns the focus to a control that was disabled for a while, such as a button during a request. If the control has
 * disappeared from a dialog, a nearby one gets the focus. Otherwise keys would have no effect.
 */
export function keepFocus(): void {
  const note = () => remember(document.activeElement);
  // Runs before all other listeners.
  const first = { capture: true };
  const arrive = ({ target }: FocusEvent) => {
    destination = null;
    if (!(target instanceof HTMLDialogElement)) note();
  };
  const leave = ({ relatedTarget }: FocusEvent) => {
    destination = relatedTarget instanceof Element ? relatedTarget : null;
    // The control may disappear or be disabled before it gets the focus.
    if (destination) setTimeout(() => (destination = null));
  };
  document.addEventListener('focusin', arrive, first);
  document.addEventListener('focusout', leave, first);
  // A click beside all controls removes the focus on purpose. The second click of a double click may only hit a
  // control that the first one has disabled.
  document.addEventListener('mouseup', ({ detail }) => detail < 2 && note());
  // Which frame has the focus is only known after this event.
  window.addEventListener('blur', () => setTimeout(keepTyping));
  const observer = new MutationObserver(restore);
  observer.observe(document.body, { childList: true, subtree: true, attributeFilter: ['disabled'] });
}

/** The frames that have taken the focus from a dialog. */
const suspects = new WeakSet<Element>();

/**
 * A letter that has taken over its process can take the focus at any time, and would read what is typed into a dialog. An
 * ordinary one does so once at most, if a dialog opens just when the letter gets the focus. After the second time the
 * frame is removed, which ends its process.
 */
function keepTyping(): void {
  const dialog = topDialog();
  const focused = document.activeElement;
  // Without the focus, the user is in another program's window.
  if (!dialog || !document.hasFocus()) return;
  if (focused instanceof HTMLIFrameElement) {
    if (suspects.has(focused)) {
      // The shell reports the end of a frame's process with the same event.
      focused.dispatchEvent(new Event('error'));
      focused.remove();
    }
    suspects.add(focused);
  }
  window.focus();
  places.get(dialog)?.control.focus({ preventScroll: true });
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
    // The browser restores the focus only when dialogs close one by one. In all other cases the user has removed it.
    if (wasDisabled || changes.some(isClosing)) control.focus({ preventScroll: true });
  } else if (dialog && wasDisabled && changes.some(isEnabling)) {
    // The work has ended, but this control stays disabled.
    if (!rests(control, control.parentElement)) firstControl(control.closest('section') ?? dialog)?.focus();
  } else place.wasDisabled = true;
}

const isClosing = ({ removedNodes }: MutationRecord) =>
  [...removedNodes].some((node) => node instanceof HTMLDialogElement);

const isEnabling = ({ target, attributeName }: MutationRecord) =>
  attributeName === 'disabled' && target instanceof Element && !target.matches(':disabled');

const controlsIn = (part: Element) => [...part.querySelectorAll<HTMLElement>(`button, a[href], ${FIELDS}`)];
const isUsable = (control: HTMLElement) => !control.matches(':disabled') && !isHidden(control);

function focusNear({ control, parts, controls, wasDisabled }: Place): void {
  const part = parts.find((one) => one.isConnected && controlsIn(one).length > 0);
  if (!part) return;
  if (rests(control, part, !wasDisabled)) return;
  // If all of them are disabled, the next change is awaited.
  controlsNear(control, part, controls).find(isUsable)?.focus();
}

/**
 * If the user was typing, the next key must neither press a button nor write into another field, and a second Enter
 * must not send a letter. Then the surrounding part gets the focus, from where Tab continues.
 */
function rests(control: HTMLElement, part: HTMLElement | null, wasTyping = false): boolean {
  const isCareful = (wasTyping && control.matches(TYPED_INTO)) || part?.closest('[data-focus-rests]');
  if (!part || !isCareful) return false;
  part.tabIndex = -1;
  part.focus({ preventScroll: true, focusVisible: false });
  return true;
}

/** The remaining controls near a removed one, best successor first. */
function controlsNear(gone: HTMLElement, part: HTMLElement, before: readonly HTMLElement[]): HTMLElement[] {
  const isNear = (other: HTMLElement) => part.contains(other);
  const index = before.indexOf(gone);
  const following = before.slice(index + 1).filter(isNear);
  // After the last row of a list, the previous row gets the focus, at its first control.
  const previous = before.slice(0, index).findLast(isNear);
  const rows = part.matches('ul, ol, [role="list"]') ? [...part.children] : [];
  const row = rows.find((child) => previous && child.contains(previous));
  const firsts = [row, part].flatMap((place) => (place && firstControl(place)) ?? []);
  return [...following, ...firsts, ...controlsIn(part)];
}
