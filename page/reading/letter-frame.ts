import {
  connect,
  type FromFrame,
  type PressedKey,
  type ShownLetter,
  type Tell,
  type ToFrame,
} from './frame/messages.ts';
import { isLetterKey, isPageKey } from './frame/passed-keys.ts';
import { leaveLetterProcess, prepareLetterFrame, takeLetterFrame } from './letter-process.ts';
import { mayOpenLink } from './link-clicks.ts';
import { pageFonts } from './page-fonts.ts';
import { readPageLook } from './page-look.ts';

type Events = {
  openLink: (address: string) => void;
  onDrawn: () => void;
  /** The letter now has so many places that the search found. */
  onHits: (count: number) => void;
  /** The letter can't be drawn in a reasonable time or with a reasonable amount of memory. */
  onTooHeavy: () => void;
  /** No letter can be drawn here: nothing in the frame has ever answered. */
  onSilent: () => void;
};

const CHECK_PAUSE = 1_000;
/** A letter that keeps its process busy for longer is given up. */
const DRAW_CHECKS = 4;
/** A process that doesn't answer at all in this time still draws an earlier letter. The next one gets twice as long. */
const START_CHECKS = 5;

/** One letter in its frame: what the page tells it, and what comes back. Ends with `close`. */
export class LetterFrame {
  readonly #place: Element;
  readonly #events: Events;
  readonly #look: MutationObserver;
  readonly #timer: ReturnType<typeof setInterval>;
  #element!: HTMLIFrameElement;
  #letter: ShownLetter | undefined;
  /** Those that came before the frame was ready. */
  #earlyPictures: ToFrame['picture'][] = [];
  #query = '';
  #port: MessagePort | undefined;
  #tell: Tell<ToFrame> | undefined;
  /** Counted and not measured: a computer that slept doesn't make a letter slow. */
  #unanswered = 0;
  #startChecks = START_CHECKS;
  #isPainting = false;
  #hasAnswered = false;
  #hasEnded = false;

  constructor(place: Element, events: Events) {
    this.#place = place;
    this.#events = events;
    this.#look = new MutationObserver(() => this.#tellLook());
    this.#look.observe(document.documentElement, {
      attributeFilter: ['data-theme', 'data-appearance-theme', 'data-appearance-accent'],
    });
    this.#timer = setInterval(() => this.#check(), CHECK_PAUSE);
    this.#open();
  }

  show(letter: ShownLetter): void {
    this.#earlyPictures = [];
    this.#letter = letter;
    if (!this.#tell) return;
    this.#isPainting = true;
    this.#tell('letter', letter);
  }

  showPicture(address: string, data: string): void {
    if (this.#tell) this.#tell('picture', { address, data });
    else this.#earlyPictures.push({ address, data });
  }

  search(query: string): void {
    this.#query = query;
    this.#tell?.('search', query);
  }

  /** Brings the first hit that can be seen into view. */
  scrollToFirstHit(): void {
    this.#tell?.('findHit', undefined);
  }

  close(): void {
    // The next letter doesn't wait until this one is drawn.
    if (this.#isPainting || (this.#tell && this.#unanswered > 1)) leaveLetterProcess();
    this.#end();
  }

  #end(): void {
    clearInterval(this.#timer);
    this.#look.disconnect();
    this.#hasEnded = true;
    this.#port?.close();
  }

  #open(): void {
    const { element, loaded, ended } = takeLetterFrame(this.#place);
    this.#element = element;
    void ended.then(() => {
      if (element === this.#element && !this.#hasEnded) this.#giveUp();
    });
    void loaded.then(() => {
      if (element === this.#element && !this.#hasEnded) this.#connect();
    });
  }

  #connect(): void {
    const { port1, port2 } = new MessageChannel();
    this.#unanswered = 0;
    this.#port = port1;
    this.#tell = connect<FromFrame, ToFrame>(port1, {
      height: (height) => {
        this.#element.style.height = `${height}px`;
        this.#events.onDrawn();
      },
      painted: () => {
        this.#isPainting = false;
        prepareLetterFrame();
      },
      // The first answer: it doesn't wait for a letter.
      hits: (count) => {
        this.#hasAnswered = true;
        this.#events.onHits(count);
      },
      hitPlace: (top) => scrollTo(this.#element, top),
      link: (address) => void this.#openLink(address),
      letterKey: (key) => void (isLetterKey(key) && pressKey(this.#element, key)),
      pageKey: (key) => void (isPageKey(key) && pressKey(document, key)),
      fine: () => {
        this.#unanswered = 0;
      },
    });
    // The frame shows nothing but its one document, whose address only the shell knows.
    this.#element.contentWindow?.postMessage(undefined, '*', [port2]);
    // Without its typeface a letter can be read too.
    void pageFonts().then(
      (fonts) => this.#tell?.('fonts', fonts),
      () => {},
    );
    this.#tellLook();
    this.search(this.#query);
    const pictures = this.#earlyPictures;
    if (this.#letter) this.show(this.#letter);
    for (const picture of pictures) this.#tell('picture', picture);
  }

  async #openLink(address: string): Promise<void> {
    if (await mayOpenLink(address, this.#letter?.nodes ?? [], this.#element)) this.#events.openLink(address);
  }

  #tellLook(): void {
    this.#tell?.('look', readPageLook(this.#element));
  }

  #check(): void {
    this.#unanswered += 1;
    if (this.#tell) {
      if (this.#unanswered > DRAW_CHECKS) this.#giveUp();
      else this.#tell('check', undefined);
    } else if (this.#unanswered > this.#startChecks) {
      if (this.#startChecks > START_CHECKS) this.#giveUp();
      else this.#startAgain();
    }
  }

  #startAgain(): void {
    this.#startChecks *= 2;
    this.#unanswered = 0;
    leaveLetterProcess();
    this.#element.remove();
    this.#open();
  }

  #giveUp(): void {
    this.#end();
    leaveLetterProcess();
    if (this.#hasAnswered) this.#events.onTooHeavy();
    else this.#events.onSilent();
  }
}

function scrollTo(frame: HTMLIFrameElement, top: number): void {
  const scroller = frame.closest('.reader-content');
  if (!scroller) return;
  const place = frame.getBoundingClientRect().top + top * (frame.currentCSSZoom ?? 1);
  const distance = (place - scroller.getBoundingClientRect().top) / (scroller.currentCSSZoom ?? 1);
  scroller.scrollBy({ top: distance - 48, behavior: 'instant' });
}

function pressKey(target: EventTarget, key: PressedKey): void {
  target.dispatchEvent(new KeyboardEvent('keydown', { ...key, bubbles: true, cancelable: true }));
}
