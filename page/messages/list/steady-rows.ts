import type { WorkspaceCore } from '../../workspace/workspace-core.ts';

/** Covers the second click of a double click, and another click when the first seemed to have no effect. */
const CLICKED_MS = 2_000;
/** The longest time between the last movement of the pointer and the click. */
const AIMING_MS = 700;
const MODIFIERS = ['Control', 'Shift', 'Alt', 'Meta'];

const ROWS = '[data-message], .message-group > button, .draft-row';
const LINES_ABOVE = '.message-list-pane > .status-line';
const isIn = (places: string) => (target: EventTarget | null) =>
  target instanceof Element && target.closest(places) !== null;
const isRow = isIn(ROWS);
const isRowOrLine = isIn(`${ROWS}, ${LINES_ABOVE}`);

/**
 * Keeps rows and the lines above them in place under a pointer that is about to click or has just clicked. The held rows
 * are part of the state, so that actions refer to the rows that are shown. As long as there are any, the lines stay too.
 */
export function keepRowsSteady({ get, set, view, subscribe }: WorkspaceCore, signal: AbortSignal): void {
  const loadedList = () => (get().feed.loading ? undefined : view());
  let shown = loadedList();
  let isPressed = false;
  let steadyUntil = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function staySteady(time: number): void {
    steadyUntil = Math.max(steadyUntil, performance.now() + time);
    endAfter(steadyUntil - performance.now());
  }

  function endAfter(delay: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      steadyUntil = 0;
      if (!isPressed) set({ heldRows: undefined });
    }, delay);
  }

  function leave(): void {
    isPressed = false;
    // Rows are released only after the current event, which still refers to them.
    endAfter(0);
  }

  function aim({ target }: Event): void {
    if (isRowOrLine(target)) staySteady(AIMING_MS);
    else if (!isPressed) leave();
  }

  const letGo = (event: Event) => {
    isPressed = false;
    aim(event);
  };

  const options = { capture: true, passive: true, signal };
  window.addEventListener(
    'pointermove',
    (event) => {
      // The browser's menu for selected text swallows the release of the mouse button.
      if (event.buttons === 0) isPressed = false;
      aim(event);
    },
    options,
  );
  window.addEventListener('wheel', leave, options);
  window.addEventListener(
    'pointerdown',
    (event) => {
      // When a finger scrolls, the browser sends no event for its release.
      isPressed = event.pointerType !== 'touch' && isRowOrLine(event.target);
      aim(event);
    },
    options,
  );
  window.addEventListener('pointerup', letGo, options);
  window.addEventListener('dragend', letGo, options);
  window.addEventListener(
    'click',
    ({ target, detail }) => {
      // The button of a line removes it at once.
      if (!isRow(target)) leave();
      // A click by keyboard has `detail` 0.
      else if (detail > 0) staySteady(CLICKED_MS);
    },
    options,
  );
  window.addEventListener(
    'keydown',
    ({ key }) => {
      if (!MODIFIERS.includes(key)) leave();
    },
    options,
  );

  const unsubscribe = subscribe(() => {
    const isSteady = isPressed || steadyUntil > 0;
    // Rows are held only within the same list.
    if (isSteady && !get().heldRows && shown && shown.signature === loadedList()?.signature) {
      set({ heldRows: { view: shown.signature, messages: shown.messages } });
    }
    shown = loadedList();
  });
  signal.addEventListener('abort', () => {
    clearTimeout(timer);
    unsubscribe();
  });
}
