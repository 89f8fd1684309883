import { useEffect, useLayoutEffect, useRef } from 'react';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { focusHome, isHidden, topDialog } from '../kit/hands/focus.ts';
import { focusedControl } from '../kit/hands/kept-focus.ts';
import { focusMessage, focusNear, followReading } from '../messages/list/row-focus.ts';
import { selectedAccountFolders } from '../model/known-folders.ts';
import { letterKey, messageKey } from '../model/message-keys.ts';
import { focusReader } from '../workspace/landmarks.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { successorOf } from './entry-successor.ts';

/**
 * Moves the focus when the focused control disappears, for example after a letter was archived by keyboard: it goes
 * to the row where the letter stood. Otherwise the list's keys would do nothing until the next click.
 */
export function FocusKeeper() {
  // Controls disappear only after a change of the state, and each change renders this component.
  const { workspace, state } = useWorkspace();
  const { openMessage } = state;

  const focused = useRef<Element>(null);
  const successor = useRef(successorOf(null));
  const place = useRef<{ key: string; messages: readonly MessageSummary[] }>(undefined);
  useEffect(() => {
    function remember({ target }: FocusEvent) {
      if (!(target instanceof Element) || target.closest('dialog')) return;
      focused.current = target;
      successor.current = successorOf(target, selectedAccountFolders(workspace.get()));
      const key = target.closest<HTMLElement>('[data-message]')?.dataset.message;
      if (key) place.current = { key, messages: workspace.view().messages };
    }
    document.addEventListener('focusin', remember);
    return () => document.removeEventListener('focusin', remember);
  }, [workspace]);

  useLayoutEffect(() => {
    // The Tab key may have moved the focus to a control that disappears together with the one it left.
    const gone = [focusedControl(), focused.current].find(isHidden);
    if (!gone || document.activeElement !== document.body || topDialog()) return;
    const next = successor.current();
    if (next) return next.focus({ preventScroll: true });
    if (place.current) focusNear(place.current.key, place.current.messages);
    else focusHome();
  });
  const openKey = openMessage && letterKey(openMessage);
  const lastOpen = useRef<string>(undefined);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another letter is another place
  useLayoutEffect(() => {
    const before = lastOpen.current;
    lastOpen.current = openMessage && messageKey(openMessage);
    if (!openMessage) return;
    const key = messageKey(openMessage);
    place.current = { key, messages: workspace.view().messages };
    // If the next letter was opened from the list, the focus belongs to its row.
    const row = document.activeElement?.closest<HTMLElement>('[data-message]');
    if (isHidden(row)) focusReader();
    else if (row && row.dataset.message !== key) focusMessage(key);
    else if (!row && before) followReading(before, key);
  }, [openKey]);
  return null;
}
