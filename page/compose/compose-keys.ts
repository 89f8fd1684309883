import type { KeyboardEvent } from 'react';

type Field = HTMLInputElement | HTMLTextAreaElement;

const HEADER_FIELD = '.compose-header :is(input, textarea)';
const LETTER_FIELDS = `${HEADER_FIELD}:not(:disabled), .compose-editor textarea:not(:disabled)`;
const letterFields = (form: HTMLElement) => [...form.querySelectorAll<Field>(LETTER_FIELDS)];

/** Puts the caret where writing begins: whom the letter goes to, then its subject, then its text. */
export function focusFirstGap(form: HTMLElement): void {
  const fields = letterFields(form).filter((field) => field.required || field.name === 'subject');
  const text = letterFields(form).find((field) => !field.matches(HEADER_FIELD));
  (fields.find(({ value }) => value === '') ?? text)?.focus();
}

type Letter = {
  /** The user has written some of its text. */
  isWritten: boolean;
  /** Nothing but the letter is being edited. */
  isAlone: boolean;
};

/** Enter in a field of the composer. The browser would send the letter, whatever the field is for. */
export function handleEnter(event: KeyboardEvent<HTMLFormElement>, { isWritten, isAlone }: Letter): void {
  const { key, ctrlKey, metaKey, currentTarget: form, target } = event;
  const field = target as Field;
  if (key !== 'Enter' || event.defaultPrevented || event.nativeEvent.isComposing) return;
  if (ctrlKey || metaKey) {
    event.preventDefault();
    if (isAlone) form.requestSubmit();
  } else if (field.matches(HEADER_FIELD)) {
    event.preventDefault();
    // Who confirms an address or a subject with Enter has the letter still to write.
    if (isWritten) form.requestSubmit();
    else letterFields(form)[letterFields(form).indexOf(field) + 1]?.focus();
  } else if (field.matches('input:not([type=file])')) event.preventDefault();
}
