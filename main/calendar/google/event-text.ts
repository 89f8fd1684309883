/*
 * Turns an event's formatted notes into plain text of limited length, and accepts a link only if
 * it has the form of an event page of Google Calendar. Text without markup bypasses the HTML
 * parser. Otherwise the parser's callbacks rebuild the text, sharing the text collected so far and
 * a count of open elements whose content must not appear.
 */
import { Parser } from 'htmlparser2';
import { cutText } from '../../../shared/text.ts';
import { plainText } from './google-values.ts';

const MAX_LENGTH = 1_800;
const HIDDEN = new Set(['script', 'style', 'template']);
const LINES = new Set(['br', 'div', 'li', 'p', 'tr']);
const REFERENCE = /&(?:\w+|#\d+|#x\w+);/i;

/** Converts Google's formatted notes to plain text. */
export function descriptionText(value: unknown): string {
  const source = plainText(value, 16_000);
  if (!hasMarkup(source)) return cutText(source, MAX_LENGTH);
  let text = '';
  let hidden = 0;
  const breakLine = (name: string) => {
    // Adds no break at the start and no second one in a row: `<p>a</p><p>b</p>` collects "a", a
    // break, "b" and a break.
    if (hidden === 0 && LINES.has(name) && text !== '' && !text.endsWith('\n')) text += '\n';
  };
  const parser = new Parser(
    {
      onopentagname(name) {
        if (HIDDEN.has(name)) hidden += 1;
        breakLine(name);
      },
      ontext(part) {
        if (hidden === 0 && text.length < MAX_LENGTH) text += part;
      },
      onclosetag(name) {
        if (HIDDEN.has(name)) hidden -= 1;
        breakLine(name);
      },
    },
    { decodeEntities: true },
  );
  parser.end(source);
  return plainText(text, MAX_LENGTH);
}

function hasMarkup(text: string): boolean {
  // A letter must follow the bracket directly, so "a < b > c" stays as it is, while "&amp;" alone
  // is enough for parsing.
  const tag = text.search(/<[a-z]/i);
  return (tag >= 0 && text.lastIndexOf('>') > tag) || REFERENCE.test(text);
}

const EVENT_PAGES = [
  { origin: 'https://calendar.google.com', path: /^\/calendar\/(?:event|(?:u\/\d+\/)?r\/eventedit)\/?$/ },
  { origin: 'https://www.google.com', path: /^\/calendar\/event$/ },
];

/** The event's page at Google. Other addresses are refused, because anybody can send an event. */
export function eventUrl(value: unknown): string | undefined {
  const url = typeof value === 'string' && value.length <= 2_048 ? URL.parse(value) : null;
  if (!url || url.username || url.password) return undefined;
  const isPage = EVENT_PAGES.some(({ origin, path }) => url.origin === origin && path.test(url.pathname));
  return isPage && /^[\w=-]{1,1024}$/.test(url.searchParams.get('eid') ?? '') ? url.href : undefined;
}
