/** The order in which the parts of a date and time are typed, as indices into the field's value. */
const ORDER = [2, 1, 0, 3, 4, 5];
/** The largest first digits after which the browser waits for another digit of the same part. */
const TAKE_MORE = [220, 1, 3, 2, 5, 5];
/** The browser waits this long for the second digit. A Tab after that is meant for the next visible part. */
const PAUSE_MS = 1_000;

type Key = Pick<KeyboardEvent, 'key' | 'shiftKey' | 'timeStamp'> & { currentTarget: HTMLInputElement };

/**
 * Tracks typing in a date field. When a part is complete, the browser moves to the next one by itself, and a Tab
 * pressed out of habit would skip a part.
 */
export function createTypedParts() {
  let place = 0;
  let before = '';
  let digits = '';
  let typedAt = 0;

  return {
    /** Call this when the field gets the focus. */
    begin(): void {
      place = 0;
      digits = '';
    },
    /** Whether the key asks for the step that the browser has just made. Call this for every key. */
    isDone({ key, shiftKey, timeStamp, currentTarget: { value, type, step } }: Key): boolean {
      // A click may have selected another part, which only the changed value reveals. While a part is empty, there is
      // no value.
      const changed = digits && value && before ? changedPart(before, value) : -1;
      if (changed >= 0) place = ORDER.indexOf(changed);
      const last = type === 'date' ? 2 : step ? 5 : 4;
      const hasGoneOn = digits !== '' && place < last && isFull(digits, ORDER[place] ?? 0);
      const isLate = timeStamp - typedAt > PAUSE_MS;
      const isDone = hasGoneOn && !isLate && key === 'Tab' && !shiftKey;

      if (hasGoneOn) place += 1;
      if (key === 'Tab' && !isDone) place += shiftKey ? -1 : 1;
      digits = /^\d$/.test(key) ? (hasGoneOn || isLate ? '' : digits) + key : '';
      before = value || before;
      typedAt = timeStamp;
      return isDone;
    },
  };
}

function isFull(digits: string, part: number): boolean {
  return digits.length === (part === 0 ? 4 : 2) || Number(digits) > (TAKE_MORE[part] ?? 0);
}

function changedPart(before: string, after: string): number {
  // A value without seconds gets zero seconds.
  const parts = (text: string) => [...text.split(/\D/).map(Number), 0];
  const old = parts(before);
  return parts(after).findIndex((number, index) => number !== old[index]);
}
