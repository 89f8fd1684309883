import { setImmediate } from 'node:timers/promises';

/** Characters parsed before other work of the process gets its turn. */
const SLICE = 16_384;
/** The parser's work grows with the square of these, and no letter that people read comes near. */
const MAX_NESTING = 1_000;
const MAX_ATTRIBUTES = 1_000;
/** Anything else ends the head of a document, whether it is closed or not. */
const HEAD_ELEMENTS = new Set(
  'base basefont bgsound link meta noframes noscript script style template title'.split(' '),
);

/** Follows a document. Elements that HTML lets stay open are closed where the next one ends them. */
export type HtmlReader = {
  open(name: string, attributes: Record<string, string>): void;
  /** `isEnded`: the letter itself closes it here, and not only what is around it. */
  close(name: string, isEnded: boolean): void;
  /** One text can come in several pieces. */
  text(text: string): void;
  /** A comment, a declaration or the like. */
  other?(): void;
  /** Set to read no further. */
  finished?: boolean;
};

/** Reads HTML of any size without holding up the process. False when it is too intricate to be read whole. */
export async function readHtml(html: string, reader: HtmlReader): Promise<boolean> {
  // Many a thread that reads letters ends before it has met one in HTML.
  const { Parser } = await import('htmlparser2');
  let nesting = 0;
  let attributeCount = 0;
  let isTooIntricate = false;
  const isOver = () => reader.finished || isTooIntricate;
  /** How deep the open head is; 0 outside of one. */
  let head = 0;
  /** How deep each head is that the parser still has open, though it is over. */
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
