import { useLayoutEffect, useState } from 'react';
import { topDialog } from './focus.ts';

/** A place over all dialogs. Outside of the topmost one nothing can be pressed, so it goes along with that one. */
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
