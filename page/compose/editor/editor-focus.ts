import type { FieldPlace } from './block-edit.ts';

export type TextField = HTMLTextAreaElement | HTMLInputElement;

const DIVIDER = '.divider-block';
const TEXT_FIELDS = 'textarea:not(:disabled), .block-address:not(:disabled)';
export const textFields = (part: Element) => [...part.querySelectorAll<TextField>(TEXT_FIELDS)];
export const isTextField = (element: Element): element is TextField => element.matches(TEXT_FIELDS);
const blocksOf = (editor: Element) => [...editor.querySelectorAll('.compose-block')];

/** Returns the index of the block that contains an element; -1 if none does. */
export const blockIndex = (editor: Element, element: Element | undefined) =>
  element ? blocksOf(editor).findIndex((block) => block.contains(element)) : -1;

/** Returns the place in the blocks where a key was pressed; undefined outside text fields and dividers. */
export function fieldPlace(editor: Element, target: Element): FieldPlace | undefined {
  const block = target.closest('.compose-block');
  if (!block) return undefined;
  const index = blockIndex(editor, block);
  const fields = textFields(block);
  const isBlockEmpty = fields.every(({ value }) => value === '');
  if (isTextField(target)) {
    const { value: text, selectionStart, selectionEnd } = target;
    const field = fields.indexOf(target);
    return { index, field, text, start: selectionStart ?? 0, end: selectionEnd ?? 0, isBlockEmpty };
  }
  const isDivider = target.matches(DIVIDER);
  return isDivider ? { index, field: 0, text: '', start: 0, end: 0, isBlockEmpty } : undefined;
}

/**
 * The field where writing continues at the end of a block: the last item of a list, otherwise the first field, from
 * which Enter starts a paragraph below.
 */
const closingField = (block: Element) => textFields(block).at(block.matches('[data-divisible]') ? -1 : 0);

/** The field where writing continues at the end of the letter. */
export const lastField = (editor: Element) => blocksOf(editor).map(closingField).findLast(Boolean);

/** Puts the caret into a field of a block; -1 stands for the field where writing continues at the block's end. */
export function focusBlock(editor: Element, index: number, field: number, caret: number): void {
  const block = blocksOf(editor)[index];
  const target = block && (field < 0 ? closingField(block) : textFields(block)[field]);
  if (target) focusText(target, caret);
  else block?.querySelector<HTMLElement>(DIVIDER)?.focus();
}

export function focusText(field: TextField, caret: number): void {
  field.focus();
  const position = Math.min(caret, field.value.length);
  field.setSelectionRange(position, position);
}

/** Returns whether a text fits into a field in place of its selection. */
export function hasRoom(field: TextField, text: string | null): boolean {
  const { value, maxLength, selectionStart, selectionEnd } = field;
  const selected = (selectionEnd ?? 0) - (selectionStart ?? 0);
  return !text || value.length - selected + text.length <= maxLength;
}

/** Remembers all texts. The returned function puts the caret where they have changed, or back where it was. */
export function rememberFields(editor: Element, home: HTMLElement | undefined): () => void {
  const read = () =>
    textFields(editor)
      .map(({ value }) => value)
      .join('\n');
  const before = read();
  return () => {
    const after = read();
    const fields = textFields(editor);
    if (after === before) {
      (home?.isConnected ? home : (lastField(editor) ?? fields[0]))?.focus();
      return;
    }
    let caret = endOfChange(before, after);
    for (const field of fields) {
      if (caret <= field.value.length) return focusText(field, caret);
      caret -= field.value.length + 1;
    }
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
