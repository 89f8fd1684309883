import type { ClipboardEvent, KeyboardEvent, MouseEvent } from 'react';
import type { ComposeBlock } from '../../../shared/compose/compose-document.ts';
import { isLetter } from '../../kit/hands/key-events.ts';
import type { BlockEdit } from './block-edit.ts';
import { newParagraph } from './blocks.ts';
import { moveBetweenFields } from './caret-moves.ts';
import { copyBlocks } from './clipboard-blocks.ts';
import { fieldPlace, focusText, isTextField, lastField, type TextField, textFields } from './editor-focus.ts';
import { edgeOf, type FieldPoint, focusHead, headOf, isBefore, pointAt, tailOf } from './field-points.ts';
import { blocksInRange, isDivisible, replaceRange, type TextPlace, type TextRange } from './range-edits.ts';
import { clearRange, drawRange } from './range-marks.ts';

type Letter = {
  editor: () => HTMLElement | undefined;
  blocks: () => readonly ComposeBlock[];
  apply: (edit: BlockEdit) => void;
  undo: () => void;
};

/**
 * A selection across several fields, made with the mouse or the keys. The field at its moving end has the focus, so
 * that the browser itself moves the caret there.
 */
export class RangeSelection {
  readonly #letter: Letter;
  /** The fixed end of the selection and the end that moves. */
  #ends: { anchor: FieldPoint; head: FieldPoint } | undefined;
  #watching = new AbortController();

  constructor(letter: Letter) {
    this.#letter = letter;
  }

  get range(): TextRange | undefined {
    // The browser reports a moved caret only after the next key event.
    this.#followCaret();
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

  /**
   * A click in a field begins a selection; with Shift it extends the present one. A click beside all fields goes to
   * the nearest text; then this returns true, and the browser must do nothing.
   */
  handleMouseDown(event: MouseEvent, editor: HTMLElement, isBeside: boolean): boolean {
    const { target, button, shiftKey, clientX, clientY } = event;
    // The context menu belongs to the selection.
    if (button === 2) return isBeside || this.#ends !== undefined;
    const point =
      isBeside || target instanceof HTMLTextAreaElement ? pointAt(editor, clientX, clientY) : undefined;
    const { activeElement } = document;
    if (point && shiftKey && activeElement !== target && activeElement && editor.contains(activeElement)) {
      const anchor = this.#ends?.anchor ?? (isTextField(activeElement) ? tailOf(activeElement) : undefined);
      if (anchor && (this.#extendTo(anchor, point) || (isBeside && anchor.field === point.field))) {
        focusHead(anchor, point);
        return true;
      }
    }
    this.clear();
    if (point && isBeside) focusHead(point, point);
    if (point && button === 0) this.#followMouse(editor, point, isBeside);
    return isBeside;
  }

  /** Returns true if the key needs no further handling. */
  handleKey(event: KeyboardEvent): boolean {
    const { key, shiftKey, ctrlKey, metaKey, altKey } = event;
    const editor = this.#letter.editor();
    const target = event.target as HTMLElement;
    if (!editor || !isTextField(target)) return false;
    const hasCommand = ctrlKey || metaKey;
    if (hasCommand && !shiftKey && !altKey && isLetter(event, 'a')) return this.#selectAll(editor, target);
    if (shiftKey && !altKey && MOVING_KEYS.has(key))
      return this.#extendByKey(editor, target, key, hasCommand);
    if (!this.#ends || MODIFIERS.has(key) || isClipboardKey(event)) return false;
    if ((key === 'Backspace' || key === 'Delete') && !altKey) return this.#replace();
    if (hasCommand || altKey) {
      this.clear();
      return false;
    }
    if (key === 'Enter') return this.#replace([newParagraph(), newParagraph()]);
    if (MOVING_KEYS.has(key) || key === 'Escape') return this.#collapse(key);
    if (key.length > 1 && !isComposed(key)) this.clear();
    return false;
  }

  /** Typed text replaces the selection. */
  handleInput(event: InputEvent): void {
    if (!this.#ends || event.isComposing) return;
    event.preventDefault();
    const text = event.data ?? '';
    // The clipboard may hold no text.
    if (text === '' && event.inputType === 'insertFromPaste') return;
    this.#replace(text === '' ? [] : [newParagraph(text)]);
  }

  /**
   * An input method or a dead key writes into the focused field and is cancelled if the field changes. The rest of
   * the selection is therefore removed afterwards, by the returned function.
   */
  handleComposition(): (() => void) | undefined {
    if (!this.#ends) return undefined;
    const { anchor, head } = this.#ends;
    const isForward = isBefore(anchor.field, head.field);
    this.clear();
    const before = this.#letter.blocks();
    return () => {
      const written = { field: head.field, offset: headOf(head.field).offset };
      const [from, to] = isForward ? [anchor, { ...head, offset: 0 }] : [written, anchor];
      const [start, end] = [this.#place(from), this.#place(to)];
      if (!start || !end) return;
      const blocks = this.#letter.blocks();
      const edit = replaceRange(blocks, { from: start, to: end });
      // The writing and the removal are one step for the user.
      if (blocks !== before) this.#letter.undo();
      this.#letter.apply({ ...edit, caret: (edit.caret ?? 0) + (isForward ? written.offset : 0) });
    };
  }

  handleCopy({ clipboardData, type }: ClipboardEvent): boolean {
    const { range } = this;
    if (!range) return false;
    copyBlocks(clipboardData, blocksInRange(this.#letter.blocks(), range));
    if (type === 'cut') this.#replace();
    return true;
  }

  #replace(inserted: readonly ComposeBlock[] = []): boolean {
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

  /** False if both ends lie in one field, or in one table or other form, whose fields are selected one by one. */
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
    // In the focused field the browser itself moves the end of the selection.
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

  /** In the field that was clicked the browser selects by itself. */
  #followMouse(editor: HTMLElement, anchor: FieldPoint, isBeside: boolean): void {
    const pressed = new AbortController();
    const { signal } = pressed;
    document.addEventListener(
      'mousemove',
      ({ buttons, clientX, clientY }) => {
        const head = buttons % 2 === 1 ? pointAt(editor, clientX, clientY) : undefined;
        if (!head) pressed.abort();
        else if (!this.#extendTo(anchor, head) && isBeside && head.field === anchor.field)
          focusHead(anchor, head);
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
    const [first, last] = [textFields(editor)[0], lastField(editor)];
    // In a table, the first Ctrl+A selects only the cell.
    if (!place || !first || !last || first === last || (isForm && !isWhole)) return false;
    const [anchor, head] = [
      { field: first, offset: 0 },
      { field: last, offset: last.value.length },
    ];
    if (!this.#extendTo(anchor, head)) return false;
    focusHead(anchor, head, { preventScroll: true });
    return true;
  }

  #extendByKey(editor: HTMLElement, target: TextField, key: string, hasCommand: boolean): boolean {
    const { selectionStart, selectionEnd, selectionDirection } = target;
    const stay = () => {
      target.focus();
      target.setSelectionRange(selectionStart, selectionEnd, selectionDirection ?? undefined);
    };
    const anchor = this.#ends?.anchor ?? tailOf(target);
    const head = hasCommand ? edgeOf(editor, key) : moveHead(editor, target, key);
    if (head && (this.#extendTo(anchor, head) || anchor.field === head.field)) focusHead(anchor, head);
    else stay();
    return head !== undefined;
  }

  #collapse(key: string): boolean {
    const [from, to] = this.#ordered() ?? [];
    const end = key === 'ArrowLeft' || key === 'ArrowUp' || key === 'Home' ? from : to;
    this.clear();
    if (end) focusText(end.field, end.offset);
    return end !== undefined;
  }
}

/** Returns the new position if the moving end leaves its field; undefined while it stays inside. */
function moveHead(editor: Element, field: TextField, key: string): FieldPoint | undefined {
  const { offset } = headOf(field);
  // `moveBetweenFields` leaves a field only from a caret without a selection.
  field.setSelectionRange(offset, offset);
  const { activeElement } = moveBetweenFields(editor, field, key) ? document : {};
  return activeElement && isTextField(activeElement) ? headOf(activeElement) : undefined;
}

const MOVING_KEYS = new Set(['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End']);
const MODIFIERS = new Set(['Shift', 'Control', 'Alt', 'Meta', 'AltGraph', 'CapsLock']);

/** True for the keys with which an input method or a dead key begins to write. */
const isComposed = (key: string) => key === 'Process' || key === 'Dead';

/** The browser answers these keys with clipboard events. Those with Insert and Shift+Delete are the older ones. */
function isClipboardKey(event: KeyboardEvent): boolean {
  const { key, shiftKey, ctrlKey, metaKey } = event;
  if (!(ctrlKey || metaKey)) return shiftKey && (key === 'Insert' || key === 'Delete');
  return key === 'Insert' || ['c', 'x', 'v'].some((letter) => isLetter(event, letter));
}
