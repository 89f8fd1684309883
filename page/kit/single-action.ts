import { useEffect, useRef, useState } from 'react';
import { errorMessage } from './error-message.ts';

/**
 * The work that a dialog waits for: one at a time, however often a button is pressed. The failure of the last one
 * stays on show until the next begins.
 */
export function useSingleAction() {
  const running = useRef(false);
  const focused = useRef<Element>(null);
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState('');

  // Controls that were disabled meanwhile have lost the focus.
  useEffect(() => {
    if (!busy && document.activeElement === document.body && focused.current instanceof HTMLElement) {
      focused.current.focus();
    }
  }, [busy]);

  async function run(action: () => Promise<unknown>): Promise<void> {
    if (running.current) return;
    running.current = true;
    focused.current = document.activeElement;
    setBusy(true);
    setFailure('');
    try {
      await action();
    } catch (error) {
      setFailure(errorMessage(error));
    }
    running.current = false;
    setBusy(false);
  }

  return { busy, failure, setFailure, run };
}
