import type { KeyboardEvent } from 'react';

/** Enter in a field of the composer. The browser would send the letter, whatever the field is for. */
export function handleEnter(event: KeyboardEvent<HTMLFormElement>): void {
  const field = event.target as HTMLElement;
  const sends = field.matches('.compose-header :is(input, textarea)');
  if (event.key !== 'Enter' || event.defaultPrevented || event.nativeEvent.isComposing) return;
  if (!sends && !field.matches('input:not([type=file])')) return;
  event.preventDefault();
  // The button knows whether the letter can go.
  if (sends) event.currentTarget.querySelector<HTMLElement>('[type=submit]')?.click();
}
