import { receivePagePort } from '../../kit/process/page-port.ts';
import { keepFrameFitting } from './fit-frame.ts';
import { forwardKeys } from './forward-keys.ts';
import {
  buildMailNode,
  fillLetter,
  type ImagePlaceholder,
  imageElement,
  isImageData,
  readerDocumentTemplate,
  restoreLinkAddresses,
} from './letter-document.ts';
import { applyLook } from './letter-look.ts';
import {
  connect,
  type FromFrame,
  type PageLook,
  type ShownLetter,
  type Tell,
  type ToFrame,
} from './messages.ts';
import { markSearchHits, placeOfFirstHit } from './search-marks.ts';

/**
 * Draws letters for the page in a process of its own, so that no letter can block the window. The letter is in a
 * frame inside this document, where no scripts run.
 */
const frame = document.createElement('iframe');
frame.sandbox.add('allow-same-origin');
frame.srcdoc = readerDocumentTemplate;
document.body.append(frame);
// When the focus returns to the letter, for example after a dialog, it reaches only this document, which gets no
// keys. It is passed on after the focus event, because the browser ignores that earlier.
window.addEventListener('focus', () => setTimeout(() => document.hasFocus() && frame.contentWindow?.focus()));

receivePagePort((port) => {
  const letter = frame.contentDocument;
  if (letter?.URL === 'about:srcdoc') drawLetters(letter, port);
});

function drawLetters(letter: Document, port: MessagePort): void {
  let look: PageLook | undefined;
  let query = '';
  let hits: readonly Range[] = [];
  let placeholders: ImagePlaceholder[] = [];
  let drawn: ReturnType<typeof show> | undefined;

  function mark() {
    hits = markSearchHits(letter, query);
    tell('hits', hits.length);
  }

  const tell: Tell<FromFrame> = connect<ToFrame, FromFrame>(port, {
    fonts(fonts) {
      const view = letter.defaultView as Window & typeof globalThis;
      for (const { family, data, weight, unicodeRange } of fonts) {
        letter.fonts.add(new view.FontFace(family, data, { weight, unicodeRange }));
      }
      drawn?.measure();
    },
    look(value) {
      look = value;
      applyLook(frame, letter, look);
      drawn?.measure();
    },
    search(value) {
      query = value;
      mark();
    },
    letter(shown) {
      drawn?.takeOut();
      placeholders = [];
      drawn = show(letter, shown, placeholders, tell);
      if (look) applyLook(frame, letter, look);
      drawn.measure();
      mark();
      requestAnimationFrame(() => setTimeout(() => tell('painted', undefined)));
    },
    picture({ address, data }) {
      if (!isImageData(data)) return;
      for (const { element, node } of placeholders) {
        if (node.remoteImage === address) element.replaceWith(imageElement(letter, node, data));
      }
    },
    findHit() {
      const place = placeOfFirstHit(frame, hits);
      if (place !== undefined) tell('hitPlace', place);
    },
    check: () => tell('fine', undefined),
  });
}

/** Shows a letter and returns functions to measure it again and to remove it. */
function show(
  letter: Document,
  { nodes, appearance, isDesigned }: ShownLetter,
  placeholders: ImagePlaceholder[],
  tell: Tell<FromFrame>,
): { measure: () => void; takeOut: () => void } {
  const ended = new AbortController();
  const openLink = (address: string) => tell('link', address);
  const content = nodes.map((node) => buildMailNode(letter, node, openLink, placeholders));
  const empty = fillLetter(letter, content, appearance);
  const onHeight = (height: number) => tell('height', height);
  const fitting = keepFrameFitting(frame, letter, { isDesigned, onHeight });
  forwardKeys(letter, tell, ended.signal);
  letter.addEventListener('copy', () => restoreLinkAddresses(letter), { signal: ended.signal });
  const takeOut = () => {
    ended.abort();
    fitting.end();
    empty();
  };
  return { measure: fitting.measure, takeOut };
}
