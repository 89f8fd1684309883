const RETRY_MS = 60_000;

/** Tables added after the first version of the archive. Without them, mail can still be stored and read. */
export class SchemaAddition {
  readonly #make: () => void;
  #isMade: boolean;
  #retryAt = 0;

  /** `make` must create everything or nothing. */
  constructor(isMade: boolean, make: () => void) {
    this.#make = make;
    this.#isMade = isMade;
  }

  get isMade(): boolean {
    return this.#isMade;
  }

  /** Creates the tables if they are missing. Returns false if that isn't possible now. */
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
