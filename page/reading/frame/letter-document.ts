import {
  type LayoutAttributes,
  LETTER_ATTRIBUTES,
  LETTER_TAGS,
  type MailDocumentAppearance,
  type MailDocumentNode,
} from '../../../shared/mail/document.ts';

/** A picture from the network, as the letter describes it. */
type RemoteImageNode = Extract<MailDocumentNode, { remoteImage: string }>;
/** The element that stands in for a picture from the network. */
export type ImagePlaceholder = { element: HTMLElement; node: RemoteImageNode };

/**
 * The empty document for every letter. Its policy forbids loading anything, whatever the letter's styles ask for. The
 * program's own rules are in a layer, so that every rule of the letter overrides them.
 */
export const readerDocumentTemplate = `<!doctype html>
<html lang="ru"><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data:; base-uri 'none'; form-action 'none'">
<style>
@layer reader {
  :root { max-inline-size: var(--mail-viewport-width, none); overflow: var(--mail-overflow, auto); background: var(--mail-canvas, transparent); }
  body { display: flow-root; margin: 0; color: var(--mail-color, #202938); font: var(--mail-font, 14px/1.6 sans-serif); overflow-wrap: anywhere; }
  /* The frame is as tall as the letter, so heights in percent of the window would depend on themselves. */
  html, body { height: auto !important; }
  img { max-width: 100%; height: auto; }
  table { max-width: 100%; }
  /* A table cell grows with its content, so a width in percent doesn't limit that content. */
  td :is(img, table) { max-width: var(--mail-content-width, 100%); }
  /* If words could break anywhere, a table could squeeze its columns to single letters. */
  td, th { overflow-wrap: break-word; }
  a { color: var(--mail-accent, #2563eb); }
  blockquote { margin: 12px 0; padding-inline-start: 12px; border-inline-start: 2px solid color-mix(in srgb, currentColor 25%, transparent); }
  pre { white-space: pre-wrap; }
}
::highlight(mail-search-hit) { background: var(--search-hit-bg, #ffe58a); color: var(--search-hit-fg, #2b2100); }
</style></head><body></body></html>`;

/** Builds one node of a letter. Tags that the main process should have removed become empty text. */
export function buildMailNode(
  letter: Document,
  node: MailDocumentNode,
  openLink: (address: string) => void,
  placeholders?: ImagePlaceholder[],
): Node {
  if (typeof node === 'string') return letter.createTextNode(node);
  if ('remoteImage' in node) {
    const element = letter.createElement('span');
    element.textContent = node.alt;
    placeholders?.push({ element, node });
    return element;
  }
  if ('image' in node) return imageElement(letter, node, node.image);
  const element = 'link' in node ? linkElement(letter, node.link, openLink) : plainElement(letter, node.tag);
  if (!element) return letter.createTextNode('');
  setLetterAttributes(element, node.attributes);
  if ('span' in node && node.span) element.setAttribute('colspan', String(node.span));
  element.append(...node.children.map((child) => buildMailNode(letter, child, openLink, placeholders)));
  return element;
}

/** Builds a picture; only its description if `source` isn't picture data. */
export function imageElement(
  letter: Document,
  { alt, attributes }: Pick<RemoteImageNode, 'alt' | 'attributes'>,
  source: string,
): HTMLElement {
  const image = letter.createElement('img');
  setLetterAttributes(image, attributes);
  image.alt = alt;
  if (isImageData(source)) image.src = source;
  return image;
}

export function isImageData(address: unknown): address is string {
  return typeof address === 'string' && /^data:image\/(?:png|jpeg|gif|webp);base64,/i.test(address);
}

function plainElement(letter: Document, tag: string): HTMLElement | undefined {
  return LETTER_TAGS.has(tag) ? letter.createElement(tag) : undefined;
}

/**
 * A harmless invalid address for links. With the real one the browser would show it a second time beside the tooltip,
 * and connect to the server before any click. Any other valid address would lead into the program.
 */
const NOWHERE = 'http://';

function linkElement(
  letter: Document,
  address: string,
  openLink: (address: string) => void,
): HTMLElement | undefined {
  if (!/^https?:\/\//i.test(address)) return undefined;
  const link = letter.createElement('a');
  link.href = NOWHERE;
  link.title = address;
  link.addEventListener('click', (event) => {
    event.preventDefault();
    openLink(address);
  });
  return link;
}

/** Gives the links their real addresses while the browser copies from a letter, so that the copy has them. */
export function restoreLinkAddresses({ links }: Document): void {
  const shown = [...links];
  for (const link of shown) link.setAttribute('href', link.title);
  setTimeout(() => {
    for (const link of shown) link.setAttribute('href', NOWHERE);
  });
}

function setLetterAttributes(element: Element, attributes: LayoutAttributes = {}): void {
  for (const [name, value] of Object.entries(attributes)) {
    if (LETTER_ATTRIBUTES.has(name)) element.setAttribute(name, value);
  }
  if ('style' in attributes && 'style' in element) adaptStyle((element as HTMLElement).style);
}

/** Puts a letter into its document and returns a function that removes it without a trace. */
export function fillLetter(
  letter: Document,
  nodes: readonly Node[],
  { html, body, styles = [] }: MailDocumentAppearance = {},
): () => void {
  const root = letter.documentElement;
  setLetterAttributes(root, html);
  setLetterAttributes(letter.body, body);
  const sheets = styles.map((text) => {
    const sheet = letter.createElement('style');
    sheet.textContent = text;
    return sheet;
  });
  letter.head.append(...sheets);
  for (const { sheet } of sheets) if (sheet) dropCostlyRules(sheet);
  letter.body.replaceChildren(...nodes);
  return () => {
    for (const sheet of sheets) sheet.remove();
    for (const name of LETTER_ATTRIBUTES) {
      root.removeAttribute(name);
      letter.body.removeAttribute(name);
    }
    root.lang = 'ru';
    letter.body.replaceChildren();
  };
}

/** The browser compares these with all elements around each element, which can block a long letter for good. */
const COSTLY_SELECTORS = /:has\(| ~ /;

/** Removes rules with costly selectors. Few mail programs know `:has`, and ` ~ ` is mostly used with forms. */
function dropCostlyRules(group: CSSStyleSheet | CSSGroupingRule): void {
  for (let index = group.cssRules.length - 1; index >= 0; index -= 1) {
    const rule = group.cssRules[index];
    if (!rule) continue;
    if (COSTLY_SELECTORS.test(rule.cssText) && !('conditionText' in rule)) {
      group.deleteRule(index);
      continue;
    }
    if ('style' in rule) adaptStyle(rule.style as CSSStyleDeclaration);
    if ('cssRules' in rule) dropCostlyRules(rule as CSSGroupingRule);
  }
}

function adaptStyle(style: CSSStyleDeclaration): void {
  dropCostlyEffects(style);
  freeFromWindow(style);
}

/**
 * Removes sizes and positions that depend on the window. The letter's window is as tall as the letter, so such
 * heights push the rest out of sight, and fixed parts add no height.
 */
function freeFromWindow(style: CSSStyleDeclaration): void {
  if (style.position === 'fixed') style.removeProperty('position');
  for (const size of ['height', 'min-height', 'max-height']) {
    if (/\dd?[sl]?v(h|min|max)/.test(style.getPropertyValue(size))) style.removeProperty(size);
  }
}

/** Removes effects drawn by the graphics process of all windows; a few hundred block it for half a minute. */
function dropCostlyEffects(style: CSSStyleDeclaration): void {
  for (const effect of ['backdrop-filter', 'mask', 'mix-blend-mode', 'will-change']) {
    style.removeProperty(effect);
  }
  if (/blur|shadow|url|var/.test(style.filter)) style.removeProperty('filter');
}
