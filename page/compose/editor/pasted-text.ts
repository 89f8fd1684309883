import type { ClipboardEvent } from 'react';
import { hasRoom } from './editor-focus.ts';
import { parsePastedHtml } from './pasted-html.ts';
import { type PastedPart, partsToText, readParts } from './pasted-parts.ts';

/** What was copied in another program, as far as that has told more than the plain text. */
export function pastedParts(clipboard: DataTransfer): PastedPart[] {
  const html = clipboard.getData('text/html');
  return html === '' ? [] : readParts(parsePastedHtml(html, clipboard.getData('text/plain')).childNodes);
}

/**
 * The text as the other program showed it: with the numbers of its lists, and with addresses behind the words of links, as in
 * any plain mail. The plain text of the clipboard mostly has neither.
 */
export function pastedText(clipboard: DataTransfer, parts = pastedParts(clipboard)): string {
  const plain = clipboard.getData('text/plain');
  const text = partsToText(parts);
  if (text === '') return plain;
  // A page doesn't tell whether the blanks around a copied word were selected.
  const [[before = ''], [after = '']] = [/^ */.exec(plain) ?? [], / *$/.exec(plain) ?? []];
  return plain.trim() === '' ? text : `${before}${text.trimEnd()}${after}`;
}

/** Puts in what the browser would, and the addresses. */
export function pasteWithAddresses(event: ClipboardEvent): void {
  const { clipboardData, target: field } = event;
  const text = pastedText(clipboardData);
  if (text === clipboardData.getData('text/plain') || !(field instanceof HTMLTextAreaElement)) return;
  if (!hasRoom(field, text)) return;
  event.preventDefault();
  const { selectionStart: start, selectionEnd: end } = field;
  // The browser's own command needs seconds for many lines.
  field.setRangeText(text, start, end, 'end');
  field.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertFromPaste' }));
  // Only who gets the focus is shown the caret.
  field.blur();
  field.focus();
}
