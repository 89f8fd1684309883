import { setImmediate } from 'node:timers/promises';

/** Characters to parse before other work can run. */
const SLICE = 16_384;
/** The parser's time grows with the square of these, and no real letter comes near. */
const MAX_NESTING = 1_000;
const MAX_ATTRIBUTES = 1_000;
/** Any other element ends the head, even without a closing tag. */
const HEAD_ELEMENTS = new Set(
  'base basefont bgsound link meta noframes noscript script style template title'.split(' '),
);

/** Receives the content of a document. Elements without a closing tag are closed where HTML ends them. */
export type HtmlReader = {
  open(name: string, attributes: Record<string, string>): void;
  /** `isEnded` tells whether the element has a closing tag of its own. */
  close(name: string, isEnded: boolean): void;
  /** A text may arrive in several pieces. */
  text(text: string): void;
  /** For comments, declarations and the like. */
  other?(): void;
  /** Set this to stop reading. */
  finished?: boolean;
};

/** Parses HTML of any size without blocking the process. Returns false if it is too deeply nested. */
export async function readHtml(html: string, reader: HtmlReader): Promise<boolean> {
  // Loaded on demand, because many worker threads never read an HTML letter.
  const { Parser } = await import('htmlparser2');
  let nesting = 0;
  let attributeCount = 0;
  let isTooIntricate = false;
  const isOver = () => reader.finished || isTooIntricate;
  /** The depth of the open head, or 0 outside. */
  let head = 0;
  /** The depths of heads that were ended here but are still open in the parser. */
  const endedHeads: number[] = [];
  const endHead = () => {
    endedHeads.push(head);
    head = 0;
    if (!isOver()) reader.close('head', false);
  };
  const parser = new Parser({
    onattribute() {
      attributeCount += 1;
      if (attributeCount > MAX_ATTRIBUTES) isTooIntricate = true;
    },
    onopentag(name, attributes) {
      attributeCount = 0;
      if (head > 0 && head === nesting && !HEAD_ELEMENTS.has(name)) endHead();
      nesting += 1;
      if (name === 'head') head = nesting;
      if (nesting > MAX_NESTING) isTooIntricate = true;
      if (!isOver()) reader.open(name, attributes);
    },
    onclosetag(name, isImplied) {
      const isKnown = endedHeads.at(-1) === nesting;
      if (isKnown) endedHeads.pop();
      if (name === 'head') head = 0;
      nesting -= 1;
      if (!isOver() && !isKnown) reader.close(name, !isImplied);
    },
    ontext: (text) => {
      if (head > 0 && head === nesting && /\S/.test(text)) endHead();
      if (!isOver()) reader.text(text);
    },
    oncommentend: () => reader.other?.(),
    onprocessinginstruction: () => reader.other?.(),
  });
  for (let at = 0; at < html.length && !isOver(); at += SLICE) {
    if (at > 0) await setImmediate();
    parser.write(html.slice(at, at + SLICE));
  }
  if (!isOver()) parser.end();
  return !isTooIntricate;
}
