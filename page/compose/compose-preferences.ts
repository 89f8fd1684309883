import { useEffect, useState } from 'react';
import type { ComposePreferences } from '../../shared/compose/compose-preferences.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';

/**
 * Changes what is stored now, because another computer may have changed it since the letter was opened. Only these changes
 * are saved, not text still being typed elsewhere in the panel. `settle` runs after that has succeeded.
 */
export type SavePreferences = (
  changesTo: (stored: ComposePreferences) => Partial<ComposePreferences>,
  done: string,
  settle: () => void,
) => void;

/** Loads the templates and remembered addresses of the sending account, again whenever the sender changes. */
export function useComposePreferences(accountId: string) {
  const [loaded, setLoaded] = useState<ComposePreferences>();
  const [failure, setFailure] = useState('');
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt loads again
  useEffect(() => {
    setFailure('');
    if (accountId === '') return;
    let isCurrent = true;
    requireDesktopBridge()
      .getComposePreferences(accountId)
      .then(
        (preferences) => isCurrent && setLoaded(preferences),
        (error) => isCurrent && setFailure(errorMessage(error)),
      );
    return () => {
      isCurrent = false;
    };
  }, [accountId, attempt]);

  return {
    preferences: loaded?.accountId === accountId ? loaded : undefined,
    failure,
    /** Takes over saved preferences, unless the letter has another sender by now. */
    update: (saved: ComposePreferences) =>
      setLoaded((current) => (current?.accountId === saved.accountId ? saved : current)),
    load: () => setAttempt(attempt + 1),
  };
}
