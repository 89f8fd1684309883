import type { FromFrame, Tell } from './messages.ts';

/** Lets the shortcuts of the page work while the focus is in a letter. */
export function forwardKeys(letter: Document, tell: Tell<FromFrame>, signal: AbortSignal): void {
  letter.addEventListener(
    'keydown',
    (event) => {
      const target = isForLetter(event, letter) ? 'letterKey' : isForPage(event) ? 'pageKey' : undefined;
      if (!target) return;
      const { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat } = event;
      tell(target, { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat });
    },
    { signal },
  );
}

function isForLetter(event: KeyboardEvent, letter: Document): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
  const isPlain = !(ctrlKey || metaKey || altKey || shiftKey || event.defaultPrevented || event.isComposing);
  // Beside a selection the arrows don't lead to another letter.
  const hasSelection = letter.getSelection()?.isCollapsed === false;
  return isPlain && !hasSelection && (key === 'ArrowLeft' || key === 'ArrowRight');
}

const isForPage = ({ key, ctrlKey, metaKey }: KeyboardEvent) =>
  key === '=' || key === 'F6' || ctrlKey || metaKey;
