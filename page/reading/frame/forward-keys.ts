import type { FromFrame, Tell } from './messages.ts';
import { isLetterKey, isPageKey } from './passed-keys.ts';

/** Passes keys on to the page, so that its shortcuts work while the focus is in a letter. */
export function forwardKeys(letter: Document, tell: Tell<FromFrame>, signal: AbortSignal): void {
  letter.addEventListener(
    'keydown',
    (event) => {
      const target = isForLetter(event, letter) ? 'letterKey' : isPageKey(event) ? 'pageKey' : undefined;
      if (!target) return;
      const { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat } = event;
      tell(target, { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat });
    },
    { signal },
  );
}

function isForLetter(event: KeyboardEvent, letter: Document): boolean {
  if (event.defaultPrevented || event.isComposing || !isLetterKey(event)) return false;
  if (event.key === ' ') {
    // Very tall letters scroll inside their frame, where the browser does it.
    const { scrollHeight, clientHeight } = letter.documentElement;
    return scrollHeight <= clientHeight;
  }
  // With selected text, the arrows change the selection instead of opening another letter.
  return letter.getSelection()?.isCollapsed !== false;
}
