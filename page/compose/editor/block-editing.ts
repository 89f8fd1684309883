import type { FormEvent, KeyboardEvent } from 'react';
import {
  COMPOSE_BLOCKS_MAX,
  type ComposeBlock,
  type ComposeBlockType,
} from '../../../shared/compose/compose-document.ts';
import {
  type BlockEdit,
  insertBlock,
  insertParagraphAfter,
  removeBlock,
  splitParagraph,
} from './block-edits.ts';
import { keepBlockKey } from './block-identity.ts';
import type { BlockMenuState } from './block-menu-place.ts';
import { matchComposeBlockTypes } from './block-types.ts';
import { findSlashQuery } from './blocks.ts';
import type { ComposeEditorProps } from './compose-editor.tsx';
import { focusBlock, moveBetweenFields, rememberFields } from './editor-focus.ts';

type Drawn = ComposeEditorProps & { menu: BlockMenuState | undefined; editor: HTMLElement };

/**
 * What the keys and fields of the editor do. One for the whole life of an editor, so that a key press draws only the
 * block it was typed in.
 */
export class BlockEditing {
  readonly #setMenu: (menu: BlockMenuState | undefined) => void;
  #drawn: Drawn | undefined;
  #lastFocused = -1;
  /** Waits until a change is on the screen. */
  #placeCaret: (() => void) | undefined;

  constructor(setMenu: (menu: BlockMenuState | undefined) => void) {
    this.#setMenu = setMenu;
  }

  /** Learns what is on the screen now. */
  update(drawn: Drawn): void {
    this.#drawn = drawn;
    this.#placeCaret?.();
    this.#placeCaret = undefined;
  }

  changeBlock = (index: number, block: ComposeBlock): void => {
    const before = this.#blocks[index];
    if (before) keepBlockKey(before, block);
    this.#drawn?.onDocumentChange({ blocks: this.#blocks.with(index, block) });
  };

  removeBlock = (index: number): void => this.#apply(removeBlock(this.#blocks, index));

  noteFocus = (index: number): void => {
    this.#lastFocused = index;
  };

  dismissMenu = (): void => this.#setMenu(undefined);

  toggleMenu(button: HTMLElement): void {
    const { menu, document } = this.#drawn ?? {};
    const isOpen = menu && !menu.range;
    const index = document ? this.#lastFocused : -1;
    this.#setMenu(isOpen ? undefined : { index, anchor: button, range: undefined, active: 0 });
  }

  /** Puts a block of this type where the menu was opened. */
  choose = (type: ComposeBlockType): void => {
    const { menu, text, document } = this.#drawn ?? {};
    if (!menu || text === undefined) return;
    const { range, anchor } = menu;
    const fieldText = range && anchor instanceof HTMLTextAreaElement ? anchor.value : '';
    this.#setMenu(undefined);
    this.#apply(insertBlock(text, document, { ...menu, fieldText }, type));
  };

  /** Opens the menu when a slash is typed at the start of a line, and follows the words after it. */
  followInput = (index: number, event: FormEvent<HTMLTextAreaElement>): void => {
    const { isComposing, inputType, data } = event.nativeEvent as InputEvent;
    const field = event.currentTarget;
    const menu = this.#drawn?.menu;
    const isSlash = inputType === 'insertText' && data === '/';
    if (isComposing || !(isSlash || (menu?.range && menu.anchor === field))) return;
    const range = findSlashQuery(field.value, field.selectionStart);
    this.#setMenu(range && { index, anchor: field, range, active: 0 });
  };

  /** True when the key was the menu's. */
  handleMenuKey = (event: KeyboardEvent): boolean => {
    const menu = this.#drawn?.menu;
    if (!menu || event.nativeEvent.isComposing) return false;
    const choices = matchComposeBlockTypes(menu.range?.query ?? '');
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      const active = (menu.active + step + choices.length) % (choices.length || 1);
      this.#setMenu({ ...menu, active });
    } else if (event.key === 'Enter') {
      const choice = choices[menu.active];
      if (choice) this.choose(choice.type);
    } else if (event.key === 'Escape') this.#setMenu(undefined);
    else {
      const leaves = event.key === 'Tab' || (menu.range && LEAVING_KEYS.has(event.key));
      if (leaves) this.#setMenu(undefined);
      return false;
    }
    event.preventDefault();
    return true;
  };

  handleBlockKey = (index: number, event: KeyboardEvent<HTMLElement>): void => {
    if (event.nativeEvent.isComposing || this.handleMenuKey(event)) return;
    const edit = this.#editByKey(index, event);
    if (!edit) return;
    event.preventDefault();
    this.#apply(edit);
  };

  /** The keys that all fields of the letter share. */
  handleEditorKey = (event: KeyboardEvent): void => {
    if (event.defaultPrevented || event.nativeEvent.isComposing || !this.#drawn) return;
    const step = historyStep(event);
    if (step) {
      event.preventDefault();
      this.travel(step);
    } else moveBetweenFields(this.#drawn.editor, event);
  };

  travel(step: 'onUndo' | 'onRedo'): void {
    if (!this.#drawn) return;
    this.#placeCaret = rememberFields(this.#drawn.editor);
    if (!this.#drawn[step]()) this.#placeCaret = undefined;
  }

  get #blocks(): readonly ComposeBlock[] {
    return this.#drawn?.document?.blocks ?? [];
  }

  #editByKey(index: number, event: KeyboardEvent<HTMLElement>): BlockEdit | undefined {
    const { key, shiftKey, ctrlKey, altKey, metaKey, currentTarget: field } = event;
    const block = this.#blocks[index];
    if (block?.type === 'paragraph' && field instanceof HTMLTextAreaElement) {
      const { value, selectionStart, selectionEnd } = field;
      if (key === 'Enter' && !shiftKey) {
        return splitParagraph(this.#blocks, index, value, [selectionStart, selectionEnd]);
      }
      const isEmpty = value === '' && this.#blocks.length > 1;
      return key === 'Backspace' && isEmpty ? removeBlock(this.#blocks, index) : undefined;
    }
    const isLineBreak = key === 'Enter' && !(shiftKey || ctrlKey || altKey || metaKey);
    const isOneLine = block && block.type !== 'code' && block.type !== 'preformatted';
    return isLineBreak && isOneLine ? insertParagraphAfter(this.#blocks, index) : undefined;
  }

  #apply({ blocks, index, atEnd = false }: BlockEdit): void {
    if (!this.#drawn) return;
    const { editor, onLimit, onDocumentChange } = this.#drawn;
    if (blocks.length > COMPOSE_BLOCKS_MAX) {
      onLimit();
      return;
    }
    this.#placeCaret = () => focusBlock(editor, index, atEnd);
    if (!onDocumentChange({ blocks })) this.#placeCaret = undefined;
  }
}

/** They take the caret away from the slash. */
const LEAVING_KEYS = new Set(['ArrowLeft', 'ArrowRight', 'Home', 'End']);

/** The place of the key counts: on a Russian layout it types another letter. */
function historyStep({ ctrlKey, metaKey, altKey, shiftKey, code }: KeyboardEvent) {
  if (altKey || !(ctrlKey || metaKey)) return undefined;
  if (code === 'KeyZ') return shiftKey ? 'onRedo' : 'onUndo';
  return code === 'KeyY' && !shiftKey ? 'onRedo' : undefined;
}
