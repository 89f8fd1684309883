import { type RefObject, useEffect, useState } from 'react';

type Listener = (isNear: boolean) => void;
type Watch = (element: Element, listener: Listener) => () => void;

/** Watches whether elements of a scrolled list are this close to its visible part. */
export function watchNearness(scrollMargin: string): Watch {
  const listeners = new WeakMap<Element, Listener>();
  const observer = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        listeners.get(target)?.(isIntersecting || isBesideFocus(target));
      }
    },
    { root: document, scrollMargin },
  );
  return (element, listener) => {
    listeners.set(element, listener);
    observer.observe(element);
    return () => observer.unobserve(element);
  };
}

/** Neighbours of the focused row are always drawn, so that the arrow keys reach them. */
function isBesideFocus(element: Element): boolean {
  const { previousElementSibling, nextElementSibling } = element;
  return [previousElementSibling, element, nextElementSibling].some((place) =>
    place?.contains(document.activeElement),
  );
}

/** Whether the element is near the visible part. Until the next frame this is `isNearAtFirst`. */
export function useNearness(
  place: RefObject<Element | null>,
  watch: Watch,
  isNearAtFirst: boolean,
): boolean | undefined {
  const [isNear, setNear] = useState<boolean | undefined>(isNearAtFirst || undefined);
  useEffect(() => (place.current ? watch(place.current, setNear) : undefined), [place, watch]);
  return isNear;
}
