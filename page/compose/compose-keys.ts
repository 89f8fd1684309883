import type { KeyboardEvent } from 'react';

/** Handles Enter in the composer's fields, because the browser would submit the form and so send the letter. */
export function handleEnter(event: KeyboardEvent<HTMLFormElement>): void {
  const field = event.target as HTMLElement;
  const sends = field.matches('.compose-header :is(input, textarea)');
  if (event.key !== 'Enter' || event.defaultPrevented || event.nativeEvent.isComposing) return;
  if (!sends && !field.matches('input:not([type=file])')) return;
  event.preventDefault();
  // The button is disabled when the letter can't be sent, and then the click does nothing.
  if (sends) event.currentTarget.querySelector<HTMLElement>('[type=submit]')?.click();
}
