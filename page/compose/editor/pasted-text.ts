import type { ClipboardEvent } from 'react';
import { COMPOSE_TEXT_MAX } from '../../../shared/compose/compose-document.ts';
import { hasRoom, type TextField } from './editor-focus.ts';
import { parsePastedHtml } from './pasted-html.ts';
import { type PastedPart, partsToText, readParts } from './pasted-parts.ts';

/** Returns the parts of HTML on the clipboard; empty if there is only plain text. */
export function pastedParts(clipboard: DataTransfer): PastedPart[] {
  const [html, plain] = [clipboard.getData('text/html'), clipboard.getData('text/plain')];
  // A text that is too long for a letter will be refused, so its HTML isn't read.
  if (html === '' || plain.length > COMPOSE_TEXT_MAX) return [];
  try {
    return readParts(parsePastedHtml(html, plain).childNodes);
  } catch {
    // The plain text is pasted instead.
    return [];
  }
}

/**
 * Returns the text as the other program showed it, with the numbers of lists, and with addresses after the text of
 * links. The clipboard's own plain text mostly has neither.
 */
export function pastedText(clipboard: DataTransfer, parts: readonly PastedPart[]): string {
  const plain = clipboard.getData('text/plain');
  const text = partsToText(parts);
  if (text === '') return plain;
  // Only the plain text shows whether the spaces around a copied word were selected.
  const [[before = ''], [after = '']] = [/^ */.exec(plain) ?? [], / *$/.exec(plain) ?? []];
  return plain.trim() === '' ? text : `${before}${text.trimEnd()}${after}`;
}

/** Pastes the text with the addresses of links, which the browser would leave out. */
export function pasteWithAddresses(event: ClipboardEvent, parts = pastedParts(event.clipboardData)): void {
  const { clipboardData, target } = event;
  const text = pastedText(clipboardData, parts);
  if (text === clipboardData.getData('text/plain') || !(target instanceof HTMLTextAreaElement)) return;
  if (insertText(target, text)) event.preventDefault();
}

/** Inserts text into a field as if it had been typed. False when there is no room. */
export function insertText(field: TextField, text: string): boolean {
  if (!hasRoom(field, text)) return false;
  // `document.execCommand` needs seconds for many lines.
  field.setRangeText(text, field.selectionStart ?? 0, field.selectionEnd ?? 0, 'end');
  field.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertFromPaste' }));
  // The browser scrolls to the caret only when the field gets the focus.
  field.blur();
  field.focus();
  return true;
}
