import { gatherWordItems, keepDrawnMarks } from './pasted-lists.ts';

const UNSEEN = `head, style, script, noscript, template, title, svg, button, comment, [hidden],
  ${['display:none', 'display: none', 'mso-hide:all'].map((style) => `[style*="${style}" i]`).join()}`;

/** A copied page, ready to be read. Its plain text, when there is one, knows the numbers of its lists better. */
export function parsePastedHtml(html: string, plain = ''): HTMLElement {
  // A document made this way runs and loads nothing.
  const page = new DOMParser().parseFromString(html, 'text/html');
  settleMargins(page);
  for (const element of page.body.querySelectorAll(UNSEEN)) element.remove();
  gatherWordItems(page.body);
  keepDrawnMarks(page.body, plain);
  return page.body;
}

/** Office programs write into a style sheet which of their paragraphs stand without a gap. */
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

/** Marks of footnotes lead no farther than their page, and addresses would break up the lines of a program. */
const ADDRESSLESS = 'sup *, :has(sup), pre *';

/** Where a link leads, unless its words say it themselves. */
export function untoldAddress(link: Element, words: string): string | undefined {
  const [address] = /^https?:\/\/\S+|(?<=^mailto:)[^?]+/i.exec(link.getAttribute('href') ?? '') ?? [];
  const isTold = !address || words.trim() === '' || fullAddress(words) === fullAddress(address);
  return isTold || link.matches(ADDRESSLESS) ? undefined : address;
}

/** Equal for all ways to write one address. */
const fullAddress = (address: string) =>
  URL.parse(address.trim().replace(/^(https?:\/\/)?/i, 'https://'))?.href ?? address;
