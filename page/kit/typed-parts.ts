/** The parts of a date and time in the order in which they are typed, by their places in the field's value. */
const ORDER = [2, 1, 0, 3, 4, 5];
/** The greatest number in each of these places after which the browser still waits for another digit. */
const TAKE_MORE = [220, 1, 3, 2, 5, 5];
/** So long the browser waits for the second digit. A later Tab is meant for what is to be seen by then. */
const PAUSE_MS = 1_000;

type Key = Pick<KeyboardEvent, 'key' | 'shiftKey' | 'timeStamp'> & { currentTarget: HTMLInputElement };

/**
 * Follows what is typed into a field for dates. When a part of it is full, the browser goes on to the next by itself, and a
 * Tab that comes all the same, out of habit, would skip one.
 */
export function createTypedParts() {
  let place = 0;
  let before = '';
  let digits = '';
  let typedAt = 0;

  return {
    /** The field has got the focus. */
    begin(): void {
      place = 0;
      digits = '';
    },
    /** Whether the key asks for what the browser has just done. To be told of every key. */
    isDone({ key, shiftKey, timeStamp, currentTarget: { value, type, step } }: Key): boolean {
      // Where the user has clicked shows in what changes. While a part is empty there is no value to see it in.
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
  // A time without its seconds has none.
  const parts = (text: string) => [...text.split(/\D/).map(Number), 0];
  const old = parts(before);
  return parts(after).findIndex((number, index) => number !== old[index]);
}
