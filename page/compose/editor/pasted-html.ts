import { gatherWordItems, keepDrawnMarks } from './pasted-lists.ts';

const UNSEEN = `head, style, script, noscript, template, title, svg, button, comment, [hidden],
  ${['display:none', 'display: none', 'mso-hide:all'].map((style) => `[style*="${style}" i]`).join()}`;

/** Parses a copied page. Its plain text, if there is one, has the numbers of lists as they were shown. */
export function parsePastedHtml(html: string, plain = ''): HTMLElement {
  // A document from DOMParser runs no scripts and loads nothing.
  const page = new DOMParser().parseFromString(html, 'text/html');
  settleMargins(page);
  for (const element of page.body.querySelectorAll(UNSEEN)) element.remove();
  gatherWordItems(page.body);
  keepDrawnMarks(page.body, plain);
  return page.body;
}

/** Office programs write in the style sheet which paragraphs have no gap; copies these margins to the paragraphs. */
function settleMargins(page: Document): void {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(Array.from(page.querySelectorAll('style'), (style) => style.textContent).join('\n'));
  for (const rule of [...sheet.cssRules].reverse()) {
    if (!(rule instanceof CSSStyleRule) || rule.style.marginBottom === '') continue;
    for (const element of page.querySelectorAll<HTMLElement>(rule.selectorText)) {
      if (element.tagName === 'P') element.style.marginBottom ||= rule.style.marginBottom;
    }
  }
}

/**
 * Links without their address in the text: footnote marks lead only within their page, and in a program's code
 * addresses would break up the lines.
 */
const ADDRESSLESS = 'sup *, :has(sup), pre *';

/** Returns the address of a link, unless its text already shows it. */
export function hiddenAddress(link: Element, words: string): string | undefined {
  const [address] = /^https?:\/\/\S+|(?<=^mailto:)[^?]+/i.exec(link.getAttribute('href') ?? '') ?? [];
  const isShown = !address || words.trim() === '' || fullAddress(words) === fullAddress(address);
  return isShown || link.matches(ADDRESSLESS) ? undefined : address;
}

/** Returns the same string for all ways to write one address. */
const fullAddress = (address: string) =>
  URL.parse(address.trim().replace(/^(https?:\/\/)?/i, 'https://'))?.href ?? address;
