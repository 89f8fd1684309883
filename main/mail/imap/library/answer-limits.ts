import { MAX_SHOWN_FOLDERS } from '../../../../shared/mail/folder.ts';

/** Parsed lines take up to fifty times their length in memory. Only lists of numbers stay small. */
const MAX_LINE_BYTES = 128 * 1024;
export const MAX_NUMBERS_BYTES = 16 * 1024 * 1024;
/** The longest folder name that can be opened, in its longest encoding. */
const MAX_FOLDER_BYTES = 8 * 1024;
/** More than the number of folders shown, including a line with counts for each. */
const MAX_FOLDER_LINES = 3 * MAX_SHOWN_FOLDERS;
/** More lines than any answer has. Reading them takes some seconds. */
const MAX_LINES = 3_000_000;

/** Limits the size of a server's answers, so that one abnormal letter or a million folders don't block everything else. */
export class AnswerLimits {
  /**
   * The sequence numbers in the last answer whose data hasn't been read yet. Readers remove each number. The library
   * skips data that it can't parse, and without this set such messages would seem to be deleted.
   */
  readonly unread = new Set<number>();
  #lines = 0;
  #folderLines = 0;
  #numbersBytes = 0;

  isPassedOver(line: Buffer, literals: readonly Buffer[] = []): boolean {
    const [tag, response = '', kind = ''] = line.toString('latin1', 0, 40).split(' ', 3);
    if (tag !== '*') {
      this.#lines = 0;
      this.#folderLines = 0;
      this.#numbersBytes = 0;
      return false;
    }
    // Removals in ranges (VANISHED) are sent only on request. They are skipped, because the library would loop over
    // every number in them.
    if (/^VANISHED$/i.test(response)) return true;
    if (this.#lines === 0) this.unread.clear();
    this.#lines += 1;
    const isNumbers = /^SEARCH$/i.test(response);
    if (isNumbers) this.#numbersBytes += line.length;
    if (this.#lines > MAX_LINES || this.#numbersBytes > MAX_NUMBERS_BYTES) {
      throw new Error('The answer has no end');
    }
    if (/^(?:X?LIST|STATUS)$/i.test(response)) {
      this.#folderLines += 1;
      const length = literals.reduce((sum, literal) => sum + literal.length, line.length);
      return this.#folderLines > MAX_FOLDER_LINES || length > MAX_FOLDER_BYTES;
    }
    if (/^FETCH$/i.test(kind)) this.unread.add(Number(response));
    return line.length > MAX_LINE_BYTES && !isNumbers;
  }
}
