import type { ClipboardEvent } from 'react';
import { hasRoom, type TextField } from './editor-focus.ts';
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
  const { clipboardData, target } = event;
  const text = pastedText(clipboardData);
  if (text === clipboardData.getData('text/plain') || !(target instanceof HTMLTextAreaElement)) return;
  if (insertText(target, text)) event.preventDefault();
}

/** Writes into a field as if it had been typed. False when there is no room. */
export function insertText(field: TextField, text: string): boolean {
  if (!hasRoom(field, text)) return false;
  // The browser's own command needs seconds for many lines.
  field.setRangeText(text, field.selectionStart ?? 0, field.selectionEnd ?? 0, 'end');
  field.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertFromPaste' }));
  // Only who gets the focus is shown the caret.
  field.blur();
  field.focus();
  return true;
}
