/** The file and the message whose names a file's contents are encrypted with. */
export type SealedFor = { blob: string; messageId: string };

/** A message and its file. Messages with the same contents share them: each has a name of its own for the same file. */
export type StoredLetter = SealedFor & {
  /** The message for which the contents were written first. */
  sealedFor: SealedFor;
};
