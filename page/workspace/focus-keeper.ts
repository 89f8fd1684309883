import { useEffect, useLayoutEffect, useRef } from 'react';
import { focusHome, useKeptFocus } from '../kit/kept-focus.ts';
import { letterKey } from '../messages/message-keys.ts';
import { focusRow, neighbourRow } from '../messages/row-focus.ts';
import { useWorkspace } from './workspace.ts';

/**
 * Gives the focus a place when what had it is gone, such as a letter that was archived by keyboard: the row where the
 * letter stood. Without one, the keys of the list would do nothing until the next click.
 */
export function FocusKeeper() {
  // What takes a control away or disables it is a change of the state, and each of them renders this.
  const { busy, feed, openMessage } = useWorkspace().state;
  useKeptFocus(busy || feed.loadingMore);

  const focused = useRef<Element>(null);
  const neighbour = useRef<HTMLElement>(null);
  useEffect(() => {
    function remember({ target }: FocusEvent) {
      if (!(target instanceof Element)) return;
      focused.current = target;
      neighbour.current = neighbourRow(target) ?? neighbour.current;
    }
    document.addEventListener('focusin', remember);
    return () => document.removeEventListener('focusin', remember);
  }, []);

  useLayoutEffect(() => {
    const isGone = focused.current?.isConnected === false;
    if (!isGone || document.activeElement !== document.body || document.querySelector('[role=dialog]'))
      return;
    if (neighbour.current?.isConnected) focusRow(neighbour.current);
    else focusHome();
  });
  const openKey = openMessage && letterKey(openMessage);
  useLayoutEffect(() => {
    if (openKey) neighbour.current = neighbourRow();
  }, [openKey]);
  return null;
}
