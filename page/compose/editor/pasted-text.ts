import type { ClipboardEvent } from 'react';
import { searchHitRanges } from '../../kit/search-hits.ts';
import { hasRoom } from './editor-focus.ts';
import { copiedCells, parsePastedHtml, withAddress } from './pasted-html.ts';

/** The copied text. A sentence in a letter can't hold a link, so its address stands behind its words, as in plain mail. */
export function pastedText(clipboard: DataTransfer): string {
  const text = clipboard.getData('text/plain');
  const page = parsePastedHtml(clipboard.getData('text/html'));
  const cells = copiedCells(page);
  if (cells) return cells.map((row) => row.join('\t')).join('\n');
  const gap = page.ownerDocument.createRange();
  gap.selectNodeContents(page);
  let told = '';
  let position = 0;
  for (const link of page.querySelectorAll('a')) {
    const words = link.textContent;
    if (withAddress(words, link) === words) continue;
    gap.setEndBefore(link);
    const before = gap.toString();
    // The plain text has other blanks, and marks before the items of lists.
    const near = text.slice(position, position + 2 * before.length + words.length + 100);
    // The same words may also stand where there is no link.
    const place = searchHitRanges(near, words)[searchHitRanges(before, words).length];
    if (!place) continue;
    told += near.slice(0, place.start) + withAddress(near.slice(place.start, place.end), link);
    position += place.end;
    gap.setStartAfter(link);
  }
  return told + text.slice(position);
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
