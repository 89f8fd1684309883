/** A text that the person has typed, on top of another one or as a new letter. */
export type Version = {
  letter: number;
  text: string;
  /** The computer on which it was typed. */
  computer: string;
  before: Version | undefined;
  files: readonly string[];
  /** The program has said that it keeps it. */
  isKept: boolean;
  /** The person has deleted it, or a text that was written on it. */
  isDropped: boolean;
  /** The program has said that it was sent or deleted. */
  isGone: boolean;
  /** The computers on which it was to be sent, now or later, and nothing has come of that yet. */
  wishes: Set<string>;
  isScheduled: boolean;
  left: number;
  /** The mailbox that it left last. */
  from: string;
  /** The program was killed while it left, perhaps before the copy for the sent letters was stored. */
  isUnfiled: boolean;
  /** It stood beside an earlier or later text in a list. */
  isParted: boolean;
  /** It came back with an earlier copy of the profile folder. */
  isRestored: boolean;
  /** How often the person has said that it shall leave once more. */
  consents: number;
};

type Beginning = Pick<Version, 'letter' | 'computer' | 'before'>;

export const newVersion = ({ letter, computer, before }: Beginning, number: number): Version => ({
  letter,
  text: `Письмо ${letter}, версия ${number}`,
  computer,
  before,
  files: before?.files ?? [],
  isKept: false,
  isDropped: false,
  isGone: false,
  wishes: new Set(),
  isScheduled: false,
  left: 0,
  from: '',
  isUnfiled: false,
  isRestored: false,
  isParted: false,
  consents: 0,
});

/** Of a text among those of its letter. */
export const numberOf = (text: string): string => text.replace(/.* /, '');

/** The text itself and all that it was written on. */
export const withEarlier = (version: Version): Version[] => [
  version,
  ...(version.before ? withEarlier(version.before) : []),
];

/** Whether one was written on the other. Two that were written side by side are two letters. */
export const isSameLetter = (one: Version, other: Version, chain = withEarlier): boolean =>
  chain(one).includes(other) || chain(other).includes(one);

/** The same, up to where the person has seen two texts side by side. */
export const sinceParted = (version: Version): Version[] => [
  version,
  ...(version.before && !version.isParted ? sinceParted(version.before) : []),
];

/** What is in a file tells its name, so whoever gets it knows that it is the right one. Photos are large. */
export const contentOf = (filename: string) =>
  `Содержание: ${filename}`.padEnd(filename.startsWith('фото') ? 1_000_001 : 0, '.');
