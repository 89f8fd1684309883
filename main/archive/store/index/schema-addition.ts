const RETRY_MS = 60_000;

/** Tables that came after the first version of the archive. Mail is stored and read all the same without them. */
export class SchemaAddition {
  readonly #make: () => void;
  #isMade: boolean;
  #retryAt = 0;

  /** `make` does all of its work or nothing of it. */
  constructor(isMade: boolean, make: () => void) {
    this.#make = make;
    this.#isMade = isMade;
  }

  get isMade(): boolean {
    return this.#isMade;
  }

  /** Makes sure of them where it can. */
  ensure(): boolean {
    if (this.#isMade || performance.now() < this.#retryAt) return this.#isMade;
    try {
      this.#make();
      this.#isMade = true;
    } catch {
      this.#retryAt = performance.now() + RETRY_MS;
    }
    return this.#isMade;
  }
}
