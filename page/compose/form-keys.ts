import type { KeyboardEvent } from 'react';

/** Enter in a one-line field would send the letter. */
export function keepFromSending(event: KeyboardEvent): void {
  if (event.key === 'Enter') event.preventDefault();
}
