import { useEffect, useLayoutEffect, useRef } from 'react';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { focusHome, topDialog } from '../kit/focus.ts';
import { focusedControl } from '../kit/kept-focus.ts';
import { focusMessage, focusNear } from '../messages/row-focus.ts';
import { letterKey, messageKey } from '../model/message-keys.ts';
import { focusReader } from '../workspace/landmarks.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { successorOf } from './entry-successor.ts';

/**
 * Gives the focus a place when what had it is gone, such as a letter that was archived by keyboard: the row where the
 * letter stood. Without one, the keys of the list would do nothing until the next click.
 */
export function FocusKeeper() {
  // What takes a control away is a change of the state, and each of them renders this.
  const { workspace, state } = useWorkspace();
  const { openMessage } = state;

  const focused = useRef<Element>(null);
  const successor = useRef(successorOf(null));
  const place = useRef<{ key: string; messages: readonly MessageSummary[] }>(undefined);
  useEffect(() => {
    function remember({ target }: FocusEvent) {
      if (!(target instanceof Element) || target.closest('dialog')) return;
      focused.current = target;
      successor.current = successorOf(target);
      const key = target.closest<HTMLElement>('[data-message]')?.dataset.message;
      if (key) place.current = { key, messages: workspace.view().messages };
    }
    document.addEventListener('focusin', remember);
    return () => document.removeEventListener('focusin', remember);
  }, [workspace]);

  useLayoutEffect(() => {
    // A Tab key may be on its way to a control that goes away with the one it leaves.
    const gone = [focusedControl(), focused.current].find((control) => control?.checkVisibility() === false);
    if (!gone || document.activeElement !== document.body || topDialog()) return;
    const next = successor.current();
    if (next) return next.focus({ preventScroll: true });
    if (place.current) focusNear(place.current.key, place.current.messages);
    else focusHome();
  });
  const openKey = openMessage && letterKey(openMessage);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another letter is another place
  useLayoutEffect(() => {
    if (!openMessage) return;
    const key = messageKey(openMessage);
    place.current = { key, messages: workspace.view().messages };
    // Who goes on to the next letter from the list works with that one.
    const row = document.activeElement?.closest<HTMLElement>('[data-message]');
    if (row?.checkVisibility() === false) focusReader();
    else if (row && row.dataset.message !== key) focusMessage(key);
  }, [openKey]);
  return null;
}
