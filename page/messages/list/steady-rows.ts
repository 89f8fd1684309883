import type { WorkspaceCore } from '../../workspace/workspace-core.ts';

/** Covers the second click of a double click, and another click when the first seemed to have no effect. */
const CLICKED_MS = 2_000;
/** The longest time between the last movement of the pointer and the click. */
const AIMING_MS = 700;
const MODIFIERS = ['Control', 'Shift', 'Alt', 'Meta'];

/** Groups follow their newest letters, so their headings move with the rows. */
const isRow = (target: EventTarget | null) =>
  target instanceof Element && target.closest('[data-message], .message-group > button') !== null;

/**
 * Keeps rows in place under a pointer that is about to click or has just clicked. The held rows are part of the state, so
 * that actions refer to the rows that are shown.
 */
export function keepRowsSteady({ get, set, view, subscribe }: WorkspaceCore, signal: AbortSignal): void {
  let shown = view();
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
    if (isRow(target)) staySteady(AIMING_MS);
    else if (!isPressed) leave();
  }

  const letGo = (event: Event) => {
    isPressed = false;
    aim(event);
  };

  const options = { capture: true, passive: true, signal };
  window.addEventListener('pointermove', aim, options);
  window.addEventListener('wheel', leave, options);
  window.addEventListener(
    'pointerdown',
    (event) => {
      // When a finger scrolls, the browser sends no event for its release.
      isPressed = event.pointerType !== 'touch' && isRow(event.target);
      aim(event);
    },
    options,
  );
  window.addEventListener('pointerup', letGo, options);
  window.addEventListener('dragend', letGo, options);
  window.addEventListener(
    'click',
    ({ target, detail }) => {
      // A click by keyboard has `detail` 0.
      if (detail > 0 && isRow(target)) staySteady(CLICKED_MS);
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
    const { heldRows, feed } = get();
    const { signature, messages } = view();
    // Only changes within the same loaded list can move rows.
    const isSameList = signature === shown.signature && !feed.loading && shown.messages.length > 0;
    const isSteady = isPressed || steadyUntil > 0;
    if (isSameList && isSteady && messages !== shown.messages && !heldRows) {
      set({ heldRows: { view: signature, messages: shown.messages } });
    }
    shown = view();
  });
  signal.addEventListener('abort', () => {
    clearTimeout(timer);
    unsubscribe();
  });
}
