/** After it, a press of Backspace is meant for what stands there now. */
const PAUSE_MS = 800;

export const isErasing = (key: string) => key === 'Backspace' || key === 'Delete';

/** Erasing in one go, with a key held down or pressed again and again. It takes away text, but no link and no table. */
export class ErasingRun {
  #since = Number.NEGATIVE_INFINITY;
  #isAtForm = false;

  /** Something else was done, with the keys or the mouse. */
  end(): void {
    this.#since = Number.NEGATIVE_INFINITY;
  }

  /** Told of every press; true for one that would go on into what is no text. */
  stops({ repeat, timeStamp }: Pick<KeyboardEvent, 'repeat' | 'timeStamp'>, entersForm: boolean): boolean {
    const goesOn = repeat || timeStamp - this.#since < PAUSE_MS;
    this.#since = timeStamp;
    this.#isAtForm = entersForm || (goesOn && this.#isAtForm);
    return goesOn && this.#isAtForm;
  }
}
