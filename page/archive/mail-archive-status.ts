/*
 * Keeps the archive status current for the interface by asking the bridge again and again, and
 * runs pause and retry through the same bridge. Starting an action sets `pending`, which ends the
 * polling; clearing it starts a new round with an immediate question.
 */
import { useEffect, useState } from 'react';
import type { MailArchiveStatus } from '../../shared/archive/operations.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';

const ASK_EVERY_MS = 2_000;
const FAILURES = {
  pause: 'Не удалось изменить паузу загрузки.',
  retry: 'Не удалось запустить загрузку архива.',
} as const;
type ArchiveAction = keyof typeof FAILURES;

export type ArchiveControl = ReturnType<typeof useMailArchiveStatus>;

/** Polls the state of the local archive while `watched` is set, and runs the user's actions on it. */
export function useMailArchiveStatus(watched: boolean) {
  const [status, setStatus] = useState<MailArchiveStatus>();
  // Polling and actions keep separate errors. A successful poll clears only its own, so the reason
  // for a refused action stays visible until the next action starts.
  const [statusError, setStatusFailure] = useState('');
  const [actionError, setActionFailure] = useState('');
  const [pending, setPending] = useState<ArchiveAction>();
  // During an action no state is polled: an older answer would show the former state again.
  const asks = watched && !pending;

  useEffect(() => {
    if (!asks) return;
    let ended = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    async function ask() {
      try {
        const answer = await requireDesktopBridge().getMailArchiveStatus();
        // The cleanup can't cancel a question already sent, so its answer is dropped here, and no
        // further timer is set.
        if (ended) return;
        setStatus(answer);
        setStatusFailure('');
      } catch (error) {
        if (ended) return;
        setStatusFailure(errorMessage(error));
      }
      // The next question is timed after the answer or failure, so a slow bridge never gets
      // overlapping polls from one round.
      timer = setTimeout(ask, ASK_EVERY_MS);
    }
    void ask();
    return () => {
      ended = true;
      clearTimeout(timer);
    };
  }, [asks]);

  async function runAction(action: ArchiveAction) {
    setPending(action);
    setActionFailure('');
    try {
      const bridge = requireDesktopBridge();
      // Sends the opposite of the last known pause state; without any status yet, that is `true`.
      // The returned status is shown at once, without waiting for a poll.
      if (action === 'pause') setStatus(await bridge.setMailArchivePaused(!status?.paused));
      else await bridge.retryMailArchive();
    } catch (error) {
      setActionFailure(`${FAILURES[action]} ${errorMessage(error)}`);
    }
    setPending(undefined);
  }

  return { status, failures: [statusError, actionError].filter(Boolean), pending, runAction };
}
