import { useLayoutEffect, useRef, useSyncExternalStore } from 'react';

const releases = new Set<() => void>();
let isPressed = false;
let isOnDraggable = false;

function release(event?: Event): void {
  // A drag whose source is gone ends without a word. Then the pointer moves again, with no button down.
  if (!isPressed || (event instanceof PointerEvent && event.type === 'pointermove' && event.buttons > 0))
    return;
  isPressed = false;
  isOnDraggable = false;
  for (const tell of [...releases]) tell();
}

function press({ target }: PointerEvent): void {
  isPressed = true;
  isOnDraggable = target instanceof Element && target.closest('[draggable="true"]') !== null;
}

export function followPresses(): void {
  window.addEventListener('pointerdown', press, { capture: true });
  // By now the click was handled.
  window.addEventListener('click', release);
  window.addEventListener('dragend', release);
  window.addEventListener('pointermove', release);
}

function onRelease(tell: () => void): () => void {
  releases.add(tell);
  return () => releases.delete(tell);
}

/**
 * Does what moves the things under a pressed pointer once the press has met what it was aimed at, but before that answers: a
 * menu then opens where its button is.
 */
export function whenReleased(act: () => void): void {
  const forget = onRelease(end);
  window.addEventListener('click', end, { capture: true });
  function end() {
    forget();
    window.removeEventListener('click', end, { capture: true });
    act();
  }
  if (!isPressed) end();
}

/**
 * The entries of a list, which stay as they were from the press on something that can be dragged until it is released.
 * Otherwise a refresh at that moment would swallow the click or the drag, or put another entry under the pointer.
 */
export function useSteadyWhilePressed<Entries>(entries: Entries): Entries {
  const shown = useRef(entries);
  const steady = useSyncExternalStore(onRelease, () => (isOnDraggable ? shown.current : entries));
  useLayoutEffect(() => {
    shown.current = steady;
  }, [steady]);
  return steady;
}
