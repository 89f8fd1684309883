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
  /** Called with the number of search hits in the letter. */
  onHits: (count: number) => void;
  /** Called if drawing the letter takes too much time or memory. */
  onTooHeavy: () => void;
  /** Called if no frame has ever answered, so that no letter can be drawn here. */
  onSilent: () => void;
};

const CHECK_PAUSE = 1_000;
/** A letter that keeps its process busy for more checks than this is given up. */
const DRAW_CHECKS = 4;
/** After this many checks without an answer, an earlier letter is still being drawn. A new process gets twice as long. */
const START_CHECKS = 5;

/** Shows one letter in a frame and exchanges messages with it until `close`. */
export class LetterFrame {
  readonly #place: Element;
  readonly #events: Events;
  readonly #look: MutationObserver;
  readonly #timer: ReturnType<typeof setInterval>;
  #element!: HTMLIFrameElement;
  #letter: ShownLetter | undefined;
  /** Pictures that arrived before the frame was ready. */
  #earlyPictures: ToFrame['picture'][] = [];
  #query = '';
  #port: MessagePort | undefined;
  #tell: Tell<ToFrame> | undefined;
  /** Counts checks instead of time, so that a computer's sleep doesn't count against the letter. */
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

  /** Scrolls to the first visible hit. */
  scrollToFirstHit(): void {
    this.#tell?.('findHit', undefined);
  }

  close(): void {
    // If this letter is still being drawn, the next one gets another process and doesn't wait.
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
        // Repeated messages would keep this process for the next letters, because they restart the wait for another.
        if (!this.#isPainting) return;
        this.#isPainting = false;
        prepareLetterFrame();
      },
      // This is the frame's first answer, which comes even without a letter.
      hits: (count) => {
        this.#hasAnswered = true;
        this.#events.onHits(count);
      },
      hitPlace: (top) => scrollTo(this.#element, top),
      link: (address) => void this.#openLink(address),
      letterKey: (key) => void (isLetterKey(key) && this.#pressKey(this.#element, key)),
      pageKey: (key) => void (isPageKey(key) && this.#pressKey(document, key)),
      fine: () => {
        this.#unanswered = 0;
      },
    });
    // `*` is safe here: the frame can show only its one document, whose address only the shell knows.
    this.#element.contentWindow?.postMessage(undefined, '*', [port2]);
    // If the fonts can't be loaded, the letter is shown in another one.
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

  /** A letter that has taken over its process may not press keys while the user is elsewhere. */
  #pressKey(target: EventTarget, key: PressedKey): void {
    if (document.activeElement !== this.#element) return;
    target.dispatchEvent(new KeyboardEvent('keydown', { ...key, bubbles: true, cancelable: true }));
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
