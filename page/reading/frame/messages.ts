import type { MailDocumentAppearance, MailDocumentNode } from '../../../shared/mail/document.ts';

/** The colours and the font of the page around a letter. */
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
  /** True for letters with their own design, false for plain text. */
  isDesigned: boolean;
};

export type ToFrame = {
  fonts: readonly PageFont[];
  look: PageLook;
  search: string;
  letter: ShownLetter;
  picture: { address: string; data: string };
  /** Asks for the position of the first search hit. */
  findHit: undefined;
  check: undefined;
};

export type PressedKey = Pick<
  KeyboardEvent,
  'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey' | 'repeat'
>;

export type FromFrame = {
  height: number;
  /** The letter is on the screen, which can take far longer than measuring its height. */
  painted: undefined;
  hits: number;
  /** The distance of the first hit from the top of the frame. */
  hitPlace: number;
  link: string;
  /** A key that leads to another letter or through this one. */
  letterKey: PressedKey;
  /** A key for the whole window. */
  pageKey: PressedKey;
  /** The answer to a check. */
  fine: undefined;
};

export type Tell<Messages> = <Name extends keyof Messages>(name: Name, value: Messages[Name]) => void;

/** Connects one side of a port: `listeners` receive messages, and the returned function sends them. */
export function connect<Incoming, Outgoing>(
  port: MessagePort,
  listeners: { [Name in keyof Incoming]: (value: Incoming[Name]) => void },
): Tell<Outgoing> {
  port.onmessage = ({ data: [name, value] }: MessageEvent<[keyof Incoming, never]>) =>
    listeners[name]?.(value);
  return (name, value) => port.postMessage([name, value]);
}
