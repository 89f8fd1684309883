/** A text that the person has typed, either based on an earlier one or as a new letter. */
export type Version = {
  letter: number;
  text: string;
  /** The computer on which the text was typed. */
  computer: string;
  before: Version | undefined;
  files: readonly string[];
  /** The program has confirmed saving the text. */
  isKept: boolean;
  /** The person has deleted this text or a later one based on it. */
  isDropped: boolean;
  /** The program has said that the text was sent or deleted. */
  isGone: boolean;
  /** The computers on which the person has asked to send the text, now or later, without a final result yet. */
  wishes: Set<string>;
  isScheduled: boolean;
  left: number;
  /** The mailbox from which it was last sent. */
  from: string;
  /** True if the program was killed during sending, possibly before it stored the copy. */
  isUnfiled: boolean;
  /** True if a list has shown this text beside an earlier or later one. */
  isParted: boolean;
  /** The computers that have listed this text as a shared draft. */
  sharedOn: Set<string>;
  /** True if the text returned with an earlier copy of the profile folder. */
  isRestored: boolean;
  /** How often the text may be sent again, by the person's wish or because the program can't know better. */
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
  sharedOn: new Set(),
  consents: 0,
});

/** Returns the number of a text among those of its letter. */
export const numberOf = (text: string): string => text.replace(/.* /, '');

/** Returns the text and all earlier ones on which it is based. */
export const withEarlier = (version: Version): Version[] => [
  version,
  ...(version.before ? withEarlier(version.before) : []),
];

/** Returns whether one text is based on the other. Two texts based on the same one are two letters. */
export const isSameLetter = (one: Version, other: Version, chain = withEarlier): boolean =>
  chain(one).includes(other) || chain(other).includes(one);

/** Like `withEarlier`, but only back to the point where the person has seen two texts side by side. */
export const sinceParted = (version: Version): Version[] => [
  version,
  ...(version.before && !version.isParted ? sinceParted(version.before) : []),
];

/** Returns a file's content, which contains its name, so that mixed-up files are noticed. Photos are large. */
export const contentOf = (filename: string) =>
  `Содержание: ${filename}`.padEnd(filename.startsWith('фото') ? 1_000_001 : 0, '.');
