import type { ArchiveKeys } from '../archive-keys.ts';

/** Where the letters are, and what opens them. */
export type LetterOptions = {
  directory: string;
  keys: ArchiveKeys;
};
