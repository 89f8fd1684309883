import { useRef, useState } from 'react';
import { errorMessage } from '../process/error-message.ts';

/**
 * Runs the actions of a dialog one at a time, however often a button is pressed. An error stays visible until the
 * next action.
 */
export function useSingleAction(describe = errorMessage) {
  const running = useRef(false);
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState('');

  async function run(action: () => Promise<unknown>): Promise<void> {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    setFailure('');
    try {
      await action();
    } catch (error) {
      setFailure(describe(error));
    }
    running.current = false;
    setBusy(false);
  }

  return { busy, failure, setFailure, run };
}
