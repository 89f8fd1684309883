import type { WorkspaceCore } from '../workspace/workspace-core.ts';

/** For the second click of a double click, and for one that follows because the first seemed to do nothing. */
const CLICKED_MS = 2_000;
/** Between the last movement of a hand that aims and its click. */
const AIMING_MS = 700;
const MODIFIERS = ['Control', 'Shift', 'Alt', 'Meta'];

const rowKeyOf = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-message]')?.dataset.message : undefined;

/**
 * No row moves away from under a pointer that has just clicked or is about to, and a clicked row stays until the pointer is
 * elsewhere. These rows are held in the state, so that whatever acts on the list means the rows that are shown.
 */
export function keepRowsSteady({ get, set, view, subscribe }: WorkspaceCore, signal: AbortSignal): void {
  let shown = view();
  /** The row that was clicked last, as long as the pointer rests on it. */
  let clicked: string | undefined;
  let isPressed = false;
  let steadyUntil = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function hold(): void {
    const { signature, messages } = shown;
    const isSteady = isPressed || steadyUntil > 0;
    const only = isSteady ? undefined : clicked;
    set({ heldRows: isSteady || only ? { view: signature, messages, clicked: only } : undefined });
  }

  function staySteady(time: number): void {
    const isNew = steadyUntil === 0;
    steadyUntil = Math.max(steadyUntil, performance.now() + time);
    endAfter(steadyUntil - performance.now());
    if (isNew && get().heldRows) hold();
  }

  function endAfter(delay: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      steadyUntil = 0;
      if (get().heldRows) hold();
    }, delay);
  }

  function leave(): void {
    clicked = undefined;
    isPressed = false;
    // What a click or a key does now still means the rows as they are.
    endAfter(0);
  }

  function aim({ target }: Event): void {
    const key = rowKeyOf(target);
    if (key !== clicked) clicked = undefined;
    if (key) staySteady(AIMING_MS);
    else if (!isPressed) leave();
  }

  const release = (event: Event) => {
    isPressed = false;
    aim(event);
  };

  const options = { capture: true, passive: true, signal };
  window.addEventListener('pointermove', aim, options);
  window.addEventListener('wheel', leave, options);
  window.addEventListener(
    'pointerdown',
    (event) => {
      // A finger that scrolls is never told to be lifted.
      isPressed = event.pointerType !== 'touch' && rowKeyOf(event.target) !== undefined;
      aim(event);
    },
    options,
  );
  window.addEventListener('pointerup', release, options);
  window.addEventListener('dragend', release, options);
  window.addEventListener(
    'click',
    ({ target, detail }) => {
      const key = rowKeyOf(target);
      // A key clicks too, and says so.
      if (!key || detail === 0) return;
      clicked = key;
      staySteady(CLICKED_MS);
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
    // A list that stays as it is needs no holding, and another one has nothing to hold yet.
    const isSameList = signature === shown.signature && !feed.loading && shown.messages.length > 0;
    if (isSameList && messages !== shown.messages && !heldRows) hold();
    shown = view();
  });
  signal.addEventListener('abort', () => {
    clearTimeout(timer);
    unsubscribe();
  });
}
