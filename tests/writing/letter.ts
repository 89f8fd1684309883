import type { WritingComputer } from './writing-computer.ts';

/** What the person wants of one letter, and what became of it. */
export type Letter = {
  number: number;
  version: number;
  /** The texts of which one may leave now. None: the letter must stay. */
  wished: Set<string>;
  left: number;
  /** The computers that it was written on. */
  writers: Set<WritingComputer>;
  /** The person has done with it: it left, was deleted, or they were told that it may have left. */
  isSettled: boolean;
  /** The program has said that it was sent or deleted: no draft of it may be left. */
  isGone: boolean;
  /** It was deleted on one computer, or went to another mailbox there: its files are gone for the others. */
  isTaken: boolean;
  /** The letter that it was copied from, with its files. */
  original?: Letter;
  isScheduled: boolean;
  /** The person could not learn whether it was taken back, and leaves it alone. */
  isUnclear: boolean;
  /** The draft whose sending or scheduling was cut off: no other version of the letter is sent instead. */
  draftId?: string;
  /** The program has once said that it keeps it. */
  isSaved: boolean;
  /** The text that was saved last; several where the program has not said whether it is. */
  saved: Set<string>;
};

export const newLetter = (number: number): Letter => ({
  number,
  version: 0,
  wished: new Set(),
  left: 0,
  writers: new Set(),
  isSettled: false,
  isGone: false,
  isTaken: false,
  isScheduled: false,
  isUnclear: false,
  isSaved: false,
  saved: new Set(),
});

/** What is in a file tells its name, so whoever gets it knows that it is the right one. Photos are large. */
export const contentOf = (filename: string) =>
  `Содержание: ${filename}`.padEnd(filename.startsWith('фото') ? 1_000_000 : 0, '.');
export const namesOf = (files: readonly { filename: string }[]) =>
  files.map(({ filename }) => filename).join(', ');

export const textOf = ({ number, version }: Letter) => `Письмо ${number}, версия ${version}`;

/** The letter that a text or a subject belongs to. */
export const letterIn = (letters: readonly Letter[], text: string): Letter | undefined =>
  letters[Number(/^Письмо (\d+)/.exec(text)?.[1] ?? -1)];
