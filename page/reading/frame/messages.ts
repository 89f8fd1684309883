import type { MailDocumentAppearance, MailDocumentNode } from '../../../shared/mail/document.ts';

/** The colours and the type of the page around a letter. */
export type PageLook = {
  dark: boolean;
  font: string;
  color: string;
  canvas: string;
  accent: string;
  hitColor: string;
  hitBackground: string;
};

export type PageFont = { family: string; data: ArrayBuffer; weight: string; unicodeRange: string };

export type ShownLetter = {
  nodes: readonly MailDocumentNode[];
  appearance: MailDocumentAppearance | undefined;
  /** Its sender has designed it. Otherwise it is a plain text. */
  isDesigned: boolean;
};

/** What the page tells the frame. */
export type ToFrame = {
  fonts: readonly PageFont[];
  look: PageLook;
  search: string;
  letter: ShownLetter;
  /** The data of a picture from the network. */
  picture: { address: string; data: string };
  /** Asks where the first hit of the search is. */
  findHit: undefined;
  check: undefined;
};

export type PressedKey = Pick<
  KeyboardEvent,
  'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'repeat'
>;

/** What the frame tells the page. */
export type FromFrame = {
  height: number;
  /** The letter is on the screen, which a browser can take far longer for than for its height. */
  painted: undefined;
  /** How many places the search has found. */
  hits: number;
  /** How far below the top of the frame the first hit is. */
  hitPlace: number;
  link: string;
  /** A key that means the letter. */
  letterKey: PressedKey;
  /** A key that means the whole window. */
  pageKey: PressedKey;
  /** The answer to a check. */
  fine: undefined;
};

export type Tell<Messages> = <Name extends keyof Messages>(name: Name, value: Messages[Name]) => void;

/** Connects one side of a port: `listeners` hear the other side, and the answered function speaks to it. */
export function connect<Heard, Told>(
  port: MessagePort,
  listeners: { [Name in keyof Heard]: (value: Heard[Name]) => void },
): Tell<Told> {
  port.onmessage = ({ data: [name, value] }: MessageEvent<[keyof Heard, never]>) => listeners[name]?.(value);
  return (name, value) => port.postMessage([name, value]);
}
