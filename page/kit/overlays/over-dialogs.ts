import { useLayoutEffect, useState } from 'react';
import { topDialog } from '../hands/focus.ts';

/** A container above all dialogs. Only the topmost dialog can be clicked, so the container moves into it. */
export function usePlaceOverDialogs(): HTMLElement {
  const [place] = useState(() => document.createElement('div'));
  useLayoutEffect(() => {
    const follow = () => {
      const top = topDialog() ?? document.body;
      if (place.parentElement !== top) top.append(place);
    };
    follow();
    const observer = new MutationObserver(follow);
    observer.observe(document.body, { childList: true });
    return () => {
      observer.disconnect();
      place.remove();
    };
  }, [place]);
  return place;
}
