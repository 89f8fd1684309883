/** Parsed lines take up to fifty times their length in memory. Only lists of numbers stay small. */
const MAX_LINE_BYTES = 128 * 1024;
export const MAX_NUMBERS_BYTES = 16 * 1024 * 1024;

/** Skips overlong lines of a server's answers, so that one abnormal letter doesn't block everything else. */
export class AnswerLimits {
  /**
   * The sequence numbers in the last answer whose data hasn't been read yet. Readers remove each number. The library
   * skips data that it can't parse, and without this set such messages would seem to be deleted.
   */
  readonly unread = new Set<number>();
  #hasEnded = true;

  isPassedOver(line: Buffer): boolean {
    const [tag, response = '', kind = ''] = line.toString('latin1', 0, 40).split(' ', 3);
    if (tag === '*' && this.#hasEnded) this.unread.clear();
    this.#hasEnded = tag !== '*';
    if (this.#hasEnded) return false;
    // Removals in ranges (VANISHED) are sent only on request. They are skipped, because the library would loop over
    // every number in them.
    if (/^VANISHED$/i.test(response)) return true;
    if (/^FETCH$/i.test(kind)) this.unread.add(Number(response));
    return line.length > MAX_LINE_BYTES && !/^SEARCH$/i.test(response);
  }
}
