import { useLayoutEffect, useRef, useSyncExternalStore } from 'react';

const releases = new Set<() => void>();
let isPressed = false;
let isOnDraggable = false;

function release(event?: Event): void {
  // If the source of a drag disappears, no event reports its end. The next movement without a pressed button does.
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
  // By this time the click has been handled.
  window.addEventListener('click', release);
  window.addEventListener('dragend', release);
  window.addEventListener('pointermove', release);
}

function onRelease(tell: () => void): () => void {
  releases.add(tell);
  return () => releases.delete(tell);
}

/**
 * Delays a change that moves elements until the pressed pointer is released and its click has reached its target.
 * Click handlers run after it, so that a menu opens where its button now is.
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
 * Keeps the entries of a list unchanged while a draggable one is pressed. A refresh at that moment would swallow the
 * click or the drag, or move another entry under the pointer.
 */
export function useSteadyWhilePressed<Entries>(entries: Entries): Entries {
  const shown = useRef(entries);
  const steady = useSyncExternalStore(onRelease, () => (isOnDraggable ? shown.current : entries));
  useLayoutEffect(() => {
    shown.current = steady;
  }, [steady]);
  return steady;
}
