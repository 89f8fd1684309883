import { useState } from 'react';
import { readStored, store } from '../../kit/process/page-storage.ts';

/** Whether a section is open. Stored under `storageKey` as the opposite, "collapsed". */
export function useStoredToggle(
  storageKey: string,
  openByDefault: boolean,
): [open: boolean, toggle: () => void] {
  const [open, setOpen] = useState(() => {
    const collapsed = readStored(storageKey);
    return collapsed === null ? openByDefault : collapsed !== 'true';
  });

  function toggle() {
    setOpen(!open);
    store(storageKey, String(open));
  }

  return [open, toggle];
}
