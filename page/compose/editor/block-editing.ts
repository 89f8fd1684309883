import type { ClipboardEvent, DragEvent, FocusEvent, FormEvent, KeyboardEvent, MouseEvent } from 'react';
import {
  COMPOSE_BLOCKS_MAX,
  type ComposeBlock,
  type ComposeBlockType,
  type ComposeDocument,
} from '../../../shared/compose/compose-document.ts';
import { isLetter } from '../../kit/hands/key-events.ts';
import type { BlockEdit, FieldPlace } from './block-edit.ts';
import { continueBelow, joinBefore, joinNext, removeBlock, splitBlock } from './block-edits.ts';
import { keepBlockKey } from './block-identity.ts';
import type { BlockMenuState } from './block-menu-place.ts';
import { matchComposeBlockTypes } from './block-types.ts';
import { moveBetweenFields } from './caret-moves.ts';
import {
  blockIndex,
  fieldPlace,
  focusBlock,
  focusText,
  hasRoom,
  isTextField,
  rememberFields,
  type TextField,
} from './editor-focus.ts';
import { ErasingRun, isErasing } from './erasing-run.ts';
import { edgeOf, pointAt } from './field-points.ts';
import { findSlashQuery, insertBlock, paragraphBlocks, replaceSlashLine } from './insert-block.ts';
import { pasteInto } from './paste-edits.ts';
import type { PastedPart } from './pasted-parts.ts';
import { insertText, pastedParts, pastedText, pasteWithAddresses } from './pasted-text.ts';
import { isDivisible } from './range-edits.ts';
import { RangeSelection } from './range-selection.ts';

/** What the editor is given, and what it tells of. */
export type ComposeEditorProps = {
  text: string;
  document: ComposeDocument | undefined;
  disabled: boolean;
  /** True while another view covers the letter. */
  isHidden: boolean;
  onTextChange: (text: string) => void;
  /** Returns whether the document was accepted. */
  onDocumentChange: (document: ComposeDocument) => boolean;
  onCaret: (position: number) => void;
  /** Called when a change would make too many blocks. */
  onLimit: () => void;
  /** Called when inserted text would not fit into its field. */
  onExcess: () => void;
  /** Undo and redo return whether there was a step to take. */
  onUndo: () => boolean;
  onRedo: () => boolean;
};

type Drawn = ComposeEditorProps & { menu: BlockMenuState | undefined; editor: HTMLElement };

/**
 * Handles the keys, the mouse and the clipboard for all fields of an editor. The object lives as long as the editor,
 * so that a key press draws only the block it was typed in.
 */
export class BlockEditing {
  readonly #setMenu: (menu: BlockMenuState | undefined) => void;
  #drawn: Drawn | undefined;
  /** The element of the letter that had the focus last. */
  #lastFocused: HTMLElement | undefined;
  readonly selection = new RangeSelection({
    // In a plain letter there is only one field, and the browser selects in it.
    editor: () => (this.#drawn?.document ? this.#drawn.editor : undefined),
    blocks: () => this.#blocks,
    apply: (edit) => this.#apply(edit),
    undo: () => this.#drawn?.onUndo(),
  });
  #endComposition: (() => void) | undefined;
  readonly #erasing = new ErasingRun();
  /** True while a selection from the letter itself is being dragged. */
  #isDragging = false;
  /** Puts the caret in place once a change has been drawn. */
  #placeCaret: (() => void) | undefined;

  constructor(setMenu: (menu: BlockMenuState | undefined) => void) {
    this.#setMenu = setMenu;
  }

  /** Takes the props and the menu that have just been drawn. */
  update(drawn: Drawn): void {
    const wasHidden = this.#drawn?.isHidden === true;
    if (drawn.document !== this.#drawn?.document || drawn.isHidden) this.selection.clear();
    this.#drawn = drawn;
    // A template may be put in while the letter is hidden; the caret goes to its end afterwards.
    if (drawn.isHidden && !wasHidden) this.#placeCaret = rememberFields(drawn.editor, this.#lastFocused);
    if (drawn.isHidden) return;
    this.#placeCaret?.();
    this.#placeCaret = undefined;
  }

  changeBlock = (index: number, block: ComposeBlock): void => {
    const before = this.#blocks[index];
    if (before) keepBlockKey(before, block);
    this.#drawn?.onDocumentChange({ blocks: this.#blocks.with(index, block) });
  };

  removeBlock = (index: number): void => this.#apply(removeBlock(this.#blocks, index));

  noteFocus = ({ target }: FocusEvent): void => {
    if (target.closest('.compose-block, .plain-text')) this.#lastFocused = target as HTMLElement;
  };

  dismissMenu = (): void => this.#setMenu(undefined);

  toggleMenu(anchor: HTMLElement): void {
    const { menu } = this.#drawn ?? {};
    this.#setMenu(menu && !menu.range ? undefined : { anchor, range: undefined, active: 0 });
  }

  /** Inserts a block of this type where the menu was opened. */
  choose = (type: ComposeBlockType): void => {
    if (!this.#drawn?.menu) return;
    const { menu, text, document, editor } = this.#drawn;
    const { anchor, range } = menu;
    // Plain text becomes a paragraph first.
    const blocks = document?.blocks ?? paragraphBlocks(text);
    this.#setMenu(undefined);
    if (range) {
      const place = fieldPlace(editor, anchor) ?? { index: 0, text };
      this.#apply(replaceSlashLine(blocks, place, range, type));
    } else this.#apply(insertBlock(blocks, blockIndex(editor, this.#lastFocused), type));
  };

  /** Refuses text that would not fit into its field. */
  handleInput(event: InputEvent): void {
    this.selection.handleInput(event);
    const { target: field, data } = event;
    if (event.defaultPrevented || !isTextField(field as Element) || hasRoom(field as TextField, data)) return;
    event.preventDefault();
    this.#drawn?.onExcess();
  }

  /** Opens the menu when a slash is typed at the start of a line, and follows the words after it. */
  followInput = (event: FormEvent): void => {
    const { isComposing, inputType, data } = event.nativeEvent as InputEvent;
    const field = event.target;
    const menu = this.#drawn?.menu;
    const isSlash = inputType === 'insertText' && data === '/';
    if (isComposing || !(field instanceof HTMLTextAreaElement) || !this.#drawn) return;
    if (!(menu?.range ? menu.anchor === field : isSlash && this.#isPrimary(field))) return;
    const range = findSlashQuery(field.value, field.selectionStart);
    this.#setMenu(range && { anchor: field, range, active: 0 });
  };

  /** Keeps the selection while an input method or a dead key is writing. */
  handleComposition({ type }: CompositionEvent): void {
    if (type === 'compositionstart') this.#endComposition = this.selection.handleComposition();
    else {
      this.#endComposition?.();
      this.#endComposition = undefined;
    }
  }

  handleKey = (event: KeyboardEvent): void => {
    if (event.defaultPrevented || event.nativeEvent.isComposing) return;
    if (!isErasing(event.key)) this.#erasing.end();
    const isDone =
      this.#handleMenuKey(event) ||
      this.selection.handleKey(event) ||
      this.#handleHistoryKey(event) ||
      this.#handleEnter(event) ||
      this.#handleTextKey(event);
    if (isDone) event.preventDefault();
  };

  handleCopy = (event: ClipboardEvent): void => {
    if (this.selection.handleCopy(event)) event.preventDefault();
  };

  handlePaste = (event: ClipboardEvent): void => {
    if (event.defaultPrevented) return;
    const parts = pastedParts(event.clipboardData);
    if (this.#insert(event.target as Element, event.clipboardData, parts)) event.preventDefault();
    else pasteWithAddresses(event, parts);
  };

  /** Pastes or drops blocks. False when the data is only text, which the caller inserts. */
  #insert(target: Element, data: DataTransfer, parts: readonly PastedPart[]): boolean {
    const place = this.#drawn && fieldPlace(this.#drawn.editor, target);
    const edit = place && pasteInto(this.#blocks, place, this.selection.range, data, parts);
    if (!edit) return false;
    this.selection.clear();
    this.#apply(edit);
    return true;
  }

  /** A click beside the text goes to the nearest text; one below a final table or link adds a new line there. */
  handleMouseDown = (event: MouseEvent): void => {
    const { document, disabled, editor } = this.#drawn ?? {};
    this.#erasing.end();
    const { target, button, clientY } = event;
    if (!editor || disabled) return;
    // Ticking off a task leaves the caret in the text.
    if ((target as Element).matches('[type=checkbox]')) event.preventDefault();
    const isBeside = !(target as Element).closest(CONTROLS);
    const end = editor.querySelector('.compose-blocks')?.getBoundingClientRect().bottom ?? Infinity;
    if (isBeside && button === 0 && clientY > end && this.#blocks.at(-1)?.type !== 'paragraph') {
      event.preventDefault();
      this.selection.clear();
      this.#apply(continueBelow(this.#blocks));
    } else if ((document || isBeside) && this.selection.handleMouseDown(event, editor, isBeside)) {
      event.preventDefault();
    }
  };

  /** Inserts text from another program where it is dropped. The browser itself moves text within the letter. */
  handleDrag = (event: DragEvent): void => {
    const { type, dataTransfer, target, clientX, clientY } = event;
    if (type === 'dragstart' || type === 'dragend') this.#isDragging = type === 'dragstart';
    const isText = dataTransfer.types.includes('text/plain') && !dataTransfer.types.includes('Files');
    const isAddress = (target as Element).matches('.block-address');
    if (!this.#drawn || this.#drawn.disabled || this.#isDragging || !isText || isAddress) return;
    event.preventDefault();
    const point = type === 'drop' ? pointAt(this.#drawn.editor, clientX, clientY) : undefined;
    if (!point) return;
    this.selection.clear();
    focusText(point.field, point.offset);
    const parts = pastedParts(dataTransfer);
    const isPut =
      this.#insert(point.field, dataTransfer, parts) ||
      insertText(point.field, pastedText(dataTransfer, parts));
    if (!isPut) this.#drawn.onExcess();
  };

  travel(step: 'onUndo' | 'onRedo'): void {
    if (!this.#drawn) return;
    this.#placeCaret = rememberFields(this.#drawn.editor, this.#lastFocused);
    if (!this.#drawn[step]()) this.#placeCaret = undefined;
  }

  get #blocks(): readonly ComposeBlock[] {
    return this.#drawn?.document?.blocks ?? [];
  }

  /** The slash menu opens only in a plain letter and in the first field of a block. */
  #isPrimary(field: Element): boolean {
    const place = this.#drawn && fieldPlace(this.#drawn.editor, field);
    return !place || place.field === 0;
  }

  #handleMenuKey({ key }: KeyboardEvent): boolean {
    const menu = this.#drawn?.menu;
    if (!menu) return false;
    const choices = matchComposeBlockTypes(menu.range?.query ?? '');
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    if (step) {
      const active = (menu.active + step + choices.length) % (choices.length || 1);
      this.#setMenu({ ...menu, active });
    } else if (key === 'Enter') {
      const choice = choices[menu.active];
      if (choice) this.choose(choice.type);
    } else if (key === 'Escape') this.#setMenu(undefined);
    else {
      if (key === 'Tab' || (menu.range && LEAVING_KEYS.has(key))) this.#setMenu(undefined);
      return false;
    }
    return true;
  }

  #handleHistoryKey(event: KeyboardEvent): boolean {
    const step = historyStep(event);
    if (step) this.travel(step);
    return step !== undefined;
  }

  #handleEnter({ key, target, shiftKey, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
    const hasCommand = ctrlKey || altKey || metaKey;
    // A divider holds no text: text typed there goes into a new line below it.
    const isTyped = key.length === 1 && !hasCommand && !isTextField(target as Element);
    if (!this.#drawn || !(isTyped || (key === 'Enter' && !shiftKey))) return false;
    const place = fieldPlace(this.#drawn.editor, target as Element);
    if (!place) return false;
    const edit = splitBlock(this.#blocks, place, hasCommand);
    if (edit) this.#apply(edit);
    // With Ctrl, Alt or Meta, the browser doesn't break the line itself.
    else if (hasCommand) document.execCommand('insertLineBreak');
    return !isTyped && (edit !== undefined || hasCommand);
  }

  #handleTextKey(event: KeyboardEvent): boolean {
    const { key, target, shiftKey, ctrlKey, altKey, metaKey } = event;
    // The field itself handles letters and digits, without the delay of measuring anything.
    const isPlain = !shiftKey && !altKey && !metaKey && (!ctrlKey || FARTHER_KEYS.has(key));
    if (!this.#drawn || key.length === 1 || !isPlain) return false;
    const place = fieldPlace(this.#drawn.editor, target as Element);
    if (!place) return false;
    const edge = ctrlKey ? edgeOf(this.#drawn.editor, key) : undefined;
    if (edge) {
      focusText(edge.field, edge.offset);
      return true;
    }
    if (moveBetweenFields(this.#drawn.editor, target as HTMLElement, key)) return true;
    const edit = this.#editByKey(key, place);
    const entersForm =
      edit !== undefined && isDivisible(this.#blocks[place.index]) && !isDivisible(edit.blocks[edit.index]);
    if (isErasing(key) && this.#erasing.stops(event, entersForm)) return true;
    if (edit) this.#apply(edit);
    return edit !== undefined;
  }

  #editByKey(key: string, place: FieldPlace): BlockEdit | undefined {
    const { text, start, end } = place;
    if (start !== end) return undefined;
    if (key === 'Backspace' && start === 0) return joinBefore(this.#blocks, place);
    if (start !== text.length) return undefined;
    return key === 'Delete' ? joinNext(this.#blocks, place) : undefined;
  }

  #apply(edit: BlockEdit): void {
    if (!this.#drawn) return;
    const { blocks, index, field = 0, caret = 0 } = edit;
    const { editor, onLimit, onDocumentChange } = this.#drawn;
    if (blocks.length > COMPOSE_BLOCKS_MAX) {
      onLimit();
      return;
    }
    const placeCaret = () => focusBlock(editor, index, field, caret);
    if (blocks === this.#blocks) placeCaret();
    else {
      this.#placeCaret = placeCaret;
      if (!onDocumentChange({ blocks: [...blocks] })) this.#placeCaret = undefined;
    }
  }
}

/** A click on these controls never moves the caret to the nearest text. */
const CONTROLS = 'textarea, input, button, .block-menu';

/** With Ctrl, these keys reach a word or the whole letter; at a field's edge they leave it as usual. */
const FARTHER_KEYS = new Set(['ArrowLeft', 'ArrowRight', 'Backspace', 'Delete', 'Home', 'End']);

/** These keys move the caret away from the slash, which closes the menu. */
const LEAVING_KEYS = new Set(['ArrowLeft', 'ArrowRight', 'Home', 'End']);

function historyStep(event: KeyboardEvent) {
  const { ctrlKey, metaKey, altKey, shiftKey } = event;
  if (altKey || !(ctrlKey || metaKey)) return undefined;
  if (isLetter(event, 'z')) return shiftKey ? 'onRedo' : 'onUndo';
  return isLetter(event, 'y') && !shiftKey ? 'onRedo' : undefined;
}
