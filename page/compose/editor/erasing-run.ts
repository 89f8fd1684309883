/** After a pause this long, Backspace is a new decision and may remove a table or a link. */
const PAUSE_MS = 800;

export const isErasing = (key: string) => key === 'Backspace' || key === 'Delete';

/** Tracks erasing with a key held down or pressed repeatedly, which must stop before a link or a table. */
export class ErasingRun {
  #since = Number.NEGATIVE_INFINITY;
  #isAtForm = false;

  /** Ends the run, because another key or the mouse was used. */
  end(): void {
    this.#since = Number.NEGATIVE_INFINITY;
  }

  /** Notes a press of the key; true if the run must not continue into a block such as a table. */
  stops({ repeat, timeStamp }: Pick<KeyboardEvent, 'repeat' | 'timeStamp'>, entersForm: boolean): boolean {
    const isContinued = repeat || timeStamp - this.#since < PAUSE_MS;
    this.#since = timeStamp;
    this.#isAtForm = entersForm || (isContinued && this.#isAtForm);
    return isContinued && this.#isAtForm;
  }
}
