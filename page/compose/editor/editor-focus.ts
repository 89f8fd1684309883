import type { KeyboardEvent } from 'react';

type TextField = HTMLTextAreaElement | HTMLInputElement;

const textFields = (editor: HTMLElement) => [
  ...editor.querySelectorAll<TextField>('textarea:not(:disabled), .block-address:not(:disabled)'),
];

/** Puts the caret into a block, at the start of its main field or at its end. */
export function focusBlock(editor: HTMLElement, index: number, atEnd: boolean): void {
  const field = editor.querySelectorAll<HTMLElement>('[data-primary]')[index];
  if (!field) return;
  field.focus();
  if (field instanceof HTMLTextAreaElement) {
    const caret = atEnd ? field.value.length : 0;
    field.setSelectionRange(caret, caret);
  }
}

/** Remembers what the fields hold; the answer puts the caret where they have changed since. */
export function rememberFields(editor: HTMLElement): () => void {
  const before = textFields(editor).map(({ value }) => value);
  return () => {
    const fields = textFields(editor);
    const changed = fields.findIndex(({ value }, index) => value !== before[index]);
    const field = fields[changed];
    if (!field)
      return fields.includes(document.activeElement as TextField) ? undefined : fields.at(-1)?.focus();
    const caret = endOfChange(before[changed] ?? '', field.value);
    field.focus();
    field.setSelectionRange(caret, caret);
  };
}

function endOfChange(before: string, after: string): number {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start += 1;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;
  return after.length - end;
}

/** Up at the very start of a field and Down at its very end lead to the next one, as in one running text. */
export function moveBetweenFields(editor: HTMLElement, event: KeyboardEvent): void {
  const { key, target, shiftKey, ctrlKey, altKey, metaKey } = event;
  const step = { ArrowUp: -1, ArrowDown: 1 }[key];
  if (!step || shiftKey || ctrlKey || altKey || metaKey || !(target instanceof HTMLTextAreaElement)) return;
  const edge = step < 0 ? 0 : target.value.length;
  if (target.selectionStart !== edge || target.selectionEnd !== edge) return;
  const fields = textFields(editor);
  const next = fields[fields.indexOf(target) + step];
  if (!next) return;
  event.preventDefault();
  next.focus();
  const caret = step < 0 ? next.value.length : 0;
  next.setSelectionRange(caret, caret);
}
