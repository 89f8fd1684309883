import type { ClipboardEvent } from 'react';
import { searchHitRanges } from '../../kit/search-hits.ts';
import { hasRoom } from './editor-focus.ts';

const UNSEEN = 'head, style, script, noscript, template, title, svg, [hidden]';
/** Marks of footnotes lead no farther than their page, and addresses would break up the lines of a program. */
const ADDRESSLESS = 'sup *, :has(sup), pre *';

export function parsePastedHtml(html: string): HTMLElement {
  // A document made this way runs and loads nothing.
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const element of body.querySelectorAll(UNSEEN)) element.remove();
  return body;
}

/** The copied text. A sentence in a letter can't hold a link, so its address stands behind its words, as in plain mail. */
export function pastedText(clipboard: DataTransfer): string {
  const text = clipboard.getData('text/plain');
  const page = parsePastedHtml(clipboard.getData('text/html'));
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

/** The words of a link with its address, unless they say it themselves. Any other element's stay as they are. */
export function withAddress(words: string, link: Element): string {
  const [address] = /^https?:\/\/\S+|(?<=^mailto:)[^?]+/i.exec(link.getAttribute('href') ?? '') ?? [];
  const end = words.trimEnd().length;
  if (!address || end === 0 || link.matches(ADDRESSLESS) || fullAddress(words) === fullAddress(address))
    return words;
  return `${words.slice(0, end)} <${address}>${words.slice(end)}`;
}

/** The same for all ways to write an address. */
const fullAddress = (address: string) =>
  URL.parse(address.trim().replace(/^(https?:\/\/)?/i, 'https://'))?.href ?? address;
