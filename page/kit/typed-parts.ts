/** Year, month, day, hour, minute and second: after a greater number the browser waits for no other digit. */
const TAKE_MORE = [220, 1, 3, 2, 5, 5];
/** So long the browser waits for the second digit. A later Tab is meant for what is to be seen by then. */
const PAUSE_MS = 1_000;

type Key = Pick<KeyboardEvent, 'key' | 'shiftKey' | 'timeStamp'> & { currentTarget: HTMLInputElement };

/**
 * Follows what is typed into a field for dates. When a part of it is full, the browser goes on to the next by itself, and a
 * Tab that comes all the same, out of habit, would skip one.
 */
export function createTypedParts() {
  let before = '';
  let digits = '';
  let typedAt = 0;

  return {
    /** Whether the key asks for what the browser has just done. To be told of every key. */
    isDone({ key, shiftKey, timeStamp, currentTarget: { value, type, step } }: Key): boolean {
      const last = type === 'date' ? 0 : step ? 5 : 4;
      const hasGoneOn =
        digits !== '' && value !== '' && isFull(partsOf(before), partsOf(value), digits, last);
      const isLate = timeStamp - typedAt > PAUSE_MS;
      digits = /^\d$/.test(key) ? (hasGoneOn || isLate ? '' : digits) + key : '';
      // With the zero that begins a day there is no date for a moment.
      before = value || before;
      typedAt = timeStamp;
      return hasGoneOn && !isLate && key === 'Tab' && !shiftKey;
    },
  };
}

/** A time without its seconds has none. */
const partsOf = (text: string) => [...text.split(/\D/).map(Number), 0];

function isFull(before: number[], after: number[], digits: string, last: number): boolean {
  const changed = after.findIndex((number, index) => number !== before[index]);
  // What was typed may be what stood there.
  const part = changed < 0 ? after.indexOf(Number(digits)) : changed;
  const isLong = part > 0 && digits.length === 2;
  return part !== last && (isLong || Number(after[part]) > (TAKE_MORE[part] ?? 0));
}
