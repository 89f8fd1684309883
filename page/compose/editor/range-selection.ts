import type { ClipboardEvent, KeyboardEvent, MouseEvent } from 'react';
import type { ComposeBlock } from '../../../shared/compose/compose-document.ts';
import type { BlockEdit } from './block-edits.ts';
import { newParagraph } from './blocks.ts';
import { moveBetweenFields } from './caret-moves.ts';
import { copyBlocks } from './clipboard-blocks.ts';
import { fieldPlace, focusText, isTextField, type TextField, textFields } from './editor-focus.ts';
import { blocksInRange, isDivisible, replaceRange, type TextPlace, type TextRange } from './range-edits.ts';
import { clearRange, drawRange, type FieldPoint } from './range-marks.ts';

type Letter = {
  editor: () => HTMLElement | undefined;
  blocks: () => readonly ComposeBlock[];
  apply: (edit: BlockEdit) => void;
};

/**
 * What is selected across several fields, with the mouse or the keys. The field at its moving end has the focus, so that
 * the browser itself moves the caret there.
 */
export class RangeSelection {
  readonly #letter: Letter;
  /** Where selecting began and where it has come to. */
  #ends: { anchor: FieldPoint; head: FieldPoint } | undefined;
  #watching = new AbortController();

  constructor(letter: Letter) {
    this.#letter = letter;
  }

  get range(): TextRange | undefined {
    const points = this.#ordered();
    const [from, to] = points?.map((point) => this.#place(point)) ?? [];
    return from && to && { from, to };
  }

  clear = (): void => {
    if (!this.#ends) return;
    this.#ends = undefined;
    this.#watching.abort();
    const editor = this.#letter.editor();
    editor?.removeAttribute('data-range');
    if (editor) clearRange(editor);
  };

  /** A press in a field begins a selection; with Shift it extends the one that is there. */
  handleMouseDown({ target, button, shiftKey, clientX, clientY }: MouseEvent): boolean {
    const editor = this.#letter.editor();
    if (button !== 0 || !editor || !(target instanceof HTMLTextAreaElement)) return false;
    const point = pointAt(editor, clientX, clientY);
    const { activeElement } = document;
    if (shiftKey && activeElement !== target && activeElement && editor.contains(activeElement)) {
      const anchor = this.#ends?.anchor ?? (isTextField(activeElement) ? tailOf(activeElement) : undefined);
      if (anchor && point && this.#extendTo(anchor, point)) {
        focusHead(anchor, point);
        return true;
      }
    }
    this.clear();
    if (point) this.#followMouse(editor, point);
    return false;
  }

  /** True when the key is done with. */
  handleKey(event: KeyboardEvent): boolean {
    const { key, shiftKey, ctrlKey, metaKey, altKey, code } = event;
    const editor = this.#letter.editor();
    const target = event.target as HTMLElement;
    if (!editor || !isTextField(target)) return false;
    const hasCommand = ctrlKey || metaKey;
    if (hasCommand && !shiftKey && !altKey && code === 'KeyA') return this.#selectAll(editor, target);
    if (shiftKey && !altKey && MOVING_KEYS.has(key))
      return this.#extendByKey(editor, target, key, hasCommand);
    if (!this.#ends || MODIFIERS.has(key)) return false;
    if (hasCommand || altKey) {
      if (!CLIPBOARD_KEYS.has(code)) this.clear();
      return false;
    }
    if (key === 'Backspace' || key === 'Delete') return this.replace();
    if (key === 'Enter') return this.replace([newParagraph(), newParagraph()]);
    if (MOVING_KEYS.has(key)) return this.#collapse(key);
    // An input method begins to write with this key; it needs the place cleared.
    if (key === 'Process' || key === 'Dead') this.replace();
    else if (key.length > 1) this.clear();
    return false;
  }

  /** Typed text takes the place of what is selected. */
  handleInput(event: InputEvent): void {
    if (!this.#ends || event.isComposing) return;
    event.preventDefault();
    const text = event.data ?? event.dataTransfer?.getData('text/plain') ?? '';
    this.replace(text === '' ? [] : [newParagraph(text)]);
  }

  handleCopy({ clipboardData, type }: ClipboardEvent): boolean {
    const { range } = this;
    if (!range) return false;
    copyBlocks(clipboardData, blocksInRange(this.#letter.blocks(), range));
    if (type === 'cut') this.replace();
    return true;
  }

  replace(inserted: readonly ComposeBlock[] = []): boolean {
    const { range } = this;
    if (!range) return false;
    this.clear();
    this.#letter.apply(replaceRange(this.#letter.blocks(), range, inserted));
    return true;
  }

  #place({ field, offset }: FieldPoint): TextPlace | undefined {
    const editor = this.#letter.editor();
    const place = editor && fieldPlace(editor, field);
    return place && { index: place.index, field: place.field, offset };
  }

  #ordered(): [FieldPoint, FieldPoint] | undefined {
    if (!this.#ends) return undefined;
    const { anchor, head } = this.#ends;
    return isBefore(anchor.field, head.field) ? [anchor, head] : [head, anchor];
  }

  /** False when both ends lie in one field, or in one table or other form, whose fields are selected one by one. */
  #extendTo(anchor: FieldPoint, head: FieldPoint): boolean {
    const [from, to] = [this.#place(anchor), this.#place(head)];
    const isInside = from && from.index === to?.index && !isDivisible(this.#letter.blocks()[from.index]);
    if (!from || !to || anchor.field === head.field || isInside) {
      this.clear();
      return false;
    }
    const isNew = !this.#ends;
    this.#ends = { anchor, head };
    if (isNew) this.#watch();
    this.#draw();
    return true;
  }

  #draw = (): void => {
    const editor = this.#letter.editor();
    const points = this.#ordered();
    if (editor && points) drawRange(editor, ...points);
  };

  #watch(): void {
    this.#letter.editor()?.setAttribute('data-range', '');
    this.#watching = new AbortController();
    const { signal } = this.#watching;
    document.addEventListener('scroll', this.#draw, { capture: true, signal });
    window.addEventListener('resize', this.#draw, { signal });
    // Within the field that has the focus, the browser moves the end by itself.
    document.addEventListener('selectionchange', this.#followCaret, { signal });
    document.addEventListener(
      'mousedown',
      ({ target }) => !this.#letter.editor()?.contains(target as Node) && this.clear(),
      { signal },
    );
  }

  #followCaret = (): void => {
    const { anchor, head } = this.#ends ?? {};
    if (!anchor || !head || document.activeElement !== head.field) return;
    const { offset } = headOf(head.field);
    if (offset !== head.offset) this.#extendTo(anchor, { ...head, offset });
  };

  #followMouse(editor: HTMLElement, anchor: FieldPoint): void {
    const pressed = new AbortController();
    const { signal } = pressed;
    document.addEventListener(
      'mousemove',
      ({ buttons, clientX, clientY }) => {
        const head = buttons % 2 === 1 ? pointAt(editor, clientX, clientY) : undefined;
        if (head) this.#extendTo(anchor, head);
        else pressed.abort();
      },
      { signal },
    );
    document.addEventListener(
      'mouseup',
      () => {
        pressed.abort();
        if (this.#ends) focusHead(this.#ends.anchor, this.#ends.head);
      },
      { signal },
    );
  }

  #selectAll(editor: HTMLElement, target: TextField): boolean {
    const place = fieldPlace(editor, target);
    const isForm = place && !isDivisible(this.#letter.blocks()[place.index]);
    const isWhole = target.selectionStart === 0 && target.selectionEnd === target.value.length;
    const fields = textFields(editor);
    const [first, last] = [fields[0], fields.at(-1)];
    // In a cell of a table the first press selects the cell.
    if (!place || !first || !last || first === last || (isForm && !isWhole)) return false;
    const [anchor, head] = [
      { field: first, offset: 0 },
      { field: last, offset: last.value.length },
    ];
    if (!this.#extendTo(anchor, head)) return false;
    focusHead(anchor, head);
    return true;
  }

  #extendByKey(editor: HTMLElement, target: TextField, key: string, hasCommand: boolean): boolean {
    const anchor = this.#ends?.anchor ?? tailOf(target);
    const from = headOf(target);
    const direction = target.selectionDirection;
    const [start, end] = [target.selectionStart, target.selectionEnd];
    let head: FieldPoint | undefined;
    if (hasCommand) head = key === 'Home' || key === 'End' ? edgeOf(editor, key === 'Home') : undefined;
    else {
      // A caret without a selection leaves the field where its end does.
      target.setSelectionRange(from.offset, from.offset);
      if (moveBetweenFields(editor, target, key) && isTextField(document.activeElement as Element)) {
        head = headOf(document.activeElement as TextField);
      } else target.setSelectionRange(start, end, direction ?? undefined);
    }
    if (!head) return false;
    if (this.#extendTo(anchor, head) || anchor.field === head.field) focusHead(anchor, head);
    else {
      target.focus();
      target.setSelectionRange(start, end, direction ?? undefined);
    }
    return true;
  }

  #collapse(key: string): boolean {
    const [from, to] = this.#ordered() ?? [];
    const end = key === 'ArrowLeft' || key === 'ArrowUp' || key === 'Home' ? from : to;
    this.clear();
    if (end) focusText(end.field, end.offset);
    return end !== undefined;
  }
}

const MOVING_KEYS = new Set(['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End']);
const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'Meta', 'AltGraph', 'CapsLock']);
const CLIPBOARD_KEYS = new Set(['KeyC', 'KeyX', 'KeyV']);

const isBefore = (one: Element, other: Element) =>
  (one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;

/** The end of a field's selection that moves with Shift and the arrows. */
function headOf(field: TextField): FieldPoint {
  const { selectionStart, selectionEnd, selectionDirection } = field;
  return { field, offset: (selectionDirection === 'backward' ? selectionStart : selectionEnd) ?? 0 };
}

function tailOf(field: TextField): FieldPoint {
  const { selectionStart, selectionEnd, selectionDirection } = field;
  return { field, offset: (selectionDirection === 'backward' ? selectionEnd : selectionStart) ?? 0 };
}

function edgeOf(editor: Element, isStart: boolean): FieldPoint | undefined {
  const field = textFields(editor).at(isStart ? 0 : -1);
  return field && { field, offset: isStart ? 0 : field.value.length };
}

/** Gives the moving end the focus, with the field's own part of the selection selected there. */
function focusHead(anchor: FieldPoint, { field, offset }: FieldPoint): void {
  field.focus();
  const end = field.value.length;
  const other = field === anchor.field ? anchor.offset : isBefore(anchor.field, field) ? 0 : end;
  field.setSelectionRange(
    Math.min(offset, other),
    Math.max(offset, other),
    offset < other ? 'backward' : 'forward',
  );
}

/** The text under the mouse, or what comes closest to it. */
function pointAt(editor: Element, x: number, y: number): FieldPoint | undefined {
  const gap = (at: number, start: number, end: number) => Math.max(start - at, 0, at - end);
  let nearest: { field: TextField; box: DOMRect; distance: number } | undefined;
  for (const field of textFields(editor)) {
    const box = field.getBoundingClientRect();
    const distance = gap(y, box.top, box.bottom) * window.innerWidth + gap(x, box.left, box.right);
    if (!nearest || distance < nearest.distance) nearest = { field, box, distance };
  }
  if (!nearest) return undefined;
  const { field, box } = nearest;
  const inside = (at: number, start: number, end: number) => Math.min(Math.max(at, start + 1), end - 1);
  const found = document.caretPositionFromPoint(
    inside(x, box.left, box.right),
    inside(y, box.top, box.bottom),
  );
  if (found?.offsetNode === field) return { field, offset: found.offset };
  return { field, offset: y < (box.top + box.bottom) / 2 ? 0 : field.value.length };
}
