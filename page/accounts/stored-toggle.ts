import { useState } from 'react';

/** Whether a section is open, remembered under `storageKey` as whether it is collapsed. */
export function useStoredToggle(
  storageKey: string,
  openByDefault: boolean,
): [open: boolean, toggle: () => void] {
  const [open, setOpen] = useState(() => {
    try {
      const collapsed = localStorage.getItem(storageKey);
      return collapsed === null ? openByDefault : collapsed !== 'true';
    } catch {
      return openByDefault;
    }
  });

  function toggle() {
    setOpen(!open);
    try {
      localStorage.setItem(storageKey, String(open));
    } catch {
      // The section keeps its state until the window closes.
    }
  }

  return [open, toggle];
}
