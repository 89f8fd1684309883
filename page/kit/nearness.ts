import { type RefObject, useEffect, useState } from 'react';

type Listener = (isNear: boolean) => void;
type Watch = (element: Element, listener: Listener) => () => void;

/** Watches elements of a scrolled list for coming this close to its visible part. */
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

/** The arrow keys go on from the focused row, wherever the list was scrolled meanwhile. */
function isBesideFocus(element: Element): boolean {
  const { previousElementSibling, nextElementSibling } = element;
  return [previousElementSibling, element, nextElementSibling].some((place) =>
    place?.contains(document.activeElement),
  );
}

/** Whether the element is near. Unless it is `isNearAtFirst`, that is unknown until the page has had its next picture. */
export function useNearness(
  place: RefObject<Element | null>,
  watch: Watch,
  isNearAtFirst: boolean,
): boolean | undefined {
  const [isNear, setNear] = useState<boolean | undefined>(isNearAtFirst || undefined);
  useEffect(() => (place.current ? watch(place.current, setNear) : undefined), [place, watch]);
  return isNear;
}
