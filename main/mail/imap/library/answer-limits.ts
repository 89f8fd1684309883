import { MAX_SHOWN_FOLDERS } from '../../../../shared/mail/folder.ts';

/** Read into objects, a line takes up to fifty times its length. Only a list of numbers stays small. */
const MAX_LINE_BYTES = 128 * 1024;
export const MAX_NUMBERS_BYTES = 16 * 1024 * 1024;
/** The longest name that can be opened, written in the longest way. */
const MAX_FOLDER_BYTES = 8 * 1024;
/** More than the folders that are shown, with a line for the counts of each. */
const MAX_FOLDER_LINES = 3 * MAX_SHOWN_FOLDERS;
/** No answer to one command is that long. It takes some seconds to find out. */
const MAX_LINES = 3_000_000;

/** What is read of a server's answers, so that one strange letter or a million folders don't hide everything else. */
export class AnswerLimits {
  /**
   * The sequence numbers of messages that the last answer has described. Whoever reads a description takes its number
   * out: the library passes over what it can't read, and the message would look as if it had gone.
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
    // Only who asks for it is told of removals in ranges. The library goes through each of their numbers.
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
