/*
 * Returns an async function that opens a letter's file, decrypts it frame by frame and passes the
 * bytes to the mail parser. A file read in one go is parsed directly, a longer one through a
 * stream that reads frames on demand.
 */
import { closeSync, openSync, readSync } from 'node:fs';
import { Readable } from 'node:stream';
import { readArchivedText } from '../../../mail/letter/parse-mail.ts';
import { fileKey } from '../archive-keys.ts';
import { messageFilePath } from '../message-files.ts';
import { FRAME_BYTES, openFrame, TAG_BYTES } from '../message-frames.ts';
import type { StoredLetter } from '../stored-letter.ts';
import type { LetterOptions } from './letter-options.ts';

/** Reads the texts of stored letters synchronously, which takes a third of the time, in its own thread. */
export function createLetterReading() {
  // Reused by each read, so a frame must be opened before the next one overwrites it.
  const sealed = Buffer.alloc(FRAME_BYTES + TAG_BYTES);

  return async ({ directory, keys }: LetterOptions, { blob, sealedFor }: StoredLetter): Promise<string> => {
    const file = openSync(messageFilePath(directory, blob, '.enc'), 'r');
    try {
      const { messageId } = sealedFor;
      const key = fileKey(keys, sealedFor.blob);
      const first = readSync(file, sealed);
      const start = openFrame(key, 0, messageId, sealed.subarray(0, first));
      if (first < sealed.length) return await readArchivedText(start);
      function* frames() {
        yield start;
        for (let frame = 1; ; frame += 1) {
          const size = readSync(file, sealed);
          // Reading ends at an empty read, which also covers a last frame that exactly fills the
          // buffer.
          if (size === 0) return;
          yield openFrame(key, frame, messageId, sealed.subarray(0, size));
        }
      }
      // Without `await`, `finally` would close the file while frames are still being read.
      return await readArchivedText(Readable.from(frames(), { objectMode: false }));
    } finally {
      closeSync(file);
    }
  };
}
