import { Plus } from 'lucide-react';
import {
  type FormEvent,
  type KeyboardEvent,
  useCallback,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import {
  COMPOSE_BLOCKS_MAX,
  type ComposeBlock,
  type ComposeBlockType,
  type ComposeDocument,
} from '../../shared/compose/compose-document.ts';
import {
  type BlockEdit,
  insertBlock,
  insertParagraphAfter,
  removeBlock,
  splitParagraph,
} from './block-edits.ts';
import { blockKey, keepBlockKey } from './block-keys.ts';
import type { BlockMenuState } from './block-menu-place.ts';
import { matchComposeBlockTypes } from './block-types.ts';
import { findSlashQuery } from './blocks.ts';
import { blockOptionId, ComposeBlockMenu } from './compose-block-menu.tsx';
import { type BlockEvents, ComposeBlockRow } from './compose-block-row.tsx';
import { focusBlock, moveBetweenFields, rememberFields } from './editor-focus.ts';
import { PlainTextField } from './plain-text-field.tsx';
import './editor.css';

type Props = {
  text: string;
  document: ComposeDocument | undefined;
  disabled: boolean;
  onTextChange: (text: string) => void;
  /** Answers whether the document is accepted. */
  onDocumentChange: (document: ComposeDocument) => boolean;
  onCaret: (position: number) => void;
  /** A change would make too many blocks. */
  onLimit: () => void;
  onUndo: () => boolean;
  onRedo: () => boolean;
};

/** The letter's text: one plain field until the first block is chosen, and a list of blocks from then on. */
export function ComposeEditor(props: Props) {
  const { text, document, disabled } = props;
  const [menu, setMenu] = useState<BlockMenuState>();
  const menuId = useId();
  const editor = useRef<HTMLDivElement>(null);
  const lastFocused = useRef(-1);
  const placeCaret = useRef<() => void>(null);
  const latest = useRef({ ...props, menu });
  useLayoutEffect(() => {
    latest.current = { ...props, menu };
    placeCaret.current?.();
    placeCaret.current = null;
  });
  if (disabled && menu) setMenu(undefined);

  const dismiss = useCallback(() => setMenu(undefined), []);
  const choices = menu ? matchComposeBlockTypes(menu.range?.query ?? '') : [];
  const activeChoice = menu && choices[menu.active];
  const activeOption = activeChoice && blockOptionId(menuId, activeChoice.type);
  const typedIn = menu?.range ? menu.index : undefined;

  function apply(edit: BlockEdit): void {
    const { onLimit, onDocumentChange } = latest.current;
    if (edit.blocks.length > COMPOSE_BLOCKS_MAX) {
      onLimit();
      return;
    }
    placeCaret.current = () => editor.current && focusBlock(editor.current, edit.index, edit.atEnd ?? false);
    if (!onDocumentChange({ blocks: edit.blocks })) placeCaret.current = null;
  }

  function choose(type: ComposeBlockType): void {
    const { menu: open, ...current } = latest.current;
    if (!open) return;
    const fieldText = open.range && open.anchor instanceof HTMLTextAreaElement ? open.anchor.value : '';
    setMenu(undefined);
    apply(insertBlock(current.text, current.document, { ...open, fieldText }, type));
  }

  function followSlash(index: number, event: FormEvent<HTMLTextAreaElement>): void {
    const { isComposing, inputType, data } = event.nativeEvent as InputEvent;
    const field = event.currentTarget;
    const { menu: open } = latest.current;
    const isSlash = inputType === 'insertText' && data === '/';
    if (isComposing || !(isSlash || (open?.range && open.anchor === field))) return;
    const range = findSlashQuery(field.value, field.selectionStart);
    setMenu(range && { index, anchor: field, range, active: 0 });
  }

  /** True when the key was the menu's. */
  function handleMenuKey(event: KeyboardEvent): boolean {
    const { menu: open } = latest.current;
    if (!open || event.nativeEvent.isComposing) return false;
    const listed = matchComposeBlockTypes(open.range?.query ?? '');
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step && listed.length > 0) {
      setMenu({ ...open, active: (open.active + step + listed.length) % listed.length });
    } else if (event.key === 'Enter') {
      const choice = listed[open.active];
      if (choice) choose(choice.type);
    } else if (event.key === 'Escape') setMenu(undefined);
    else {
      const leaves = event.key === 'Tab' || (open.range && LEAVING_KEYS.has(event.key));
      if (leaves) setMenu(undefined);
      return false;
    }
    event.preventDefault();
    event.stopPropagation();
    return true;
  }

  function handleBlockKey(index: number, event: KeyboardEvent<HTMLElement>): void {
    const blocks = latest.current.document?.blocks ?? [];
    const block = blocks[index];
    const field = event.currentTarget;
    if (handleMenuKey(event) || !block || event.nativeEvent.isComposing || event.defaultPrevented) return;
    const { key, shiftKey, ctrlKey, altKey, metaKey } = event;
    let edit: BlockEdit | undefined;
    if (block.type === 'paragraph' && field instanceof HTMLTextAreaElement) {
      if (key === 'Enter' && !shiftKey) {
        edit = splitParagraph(blocks, index, field.value, [field.selectionStart, field.selectionEnd]);
      } else if (key === 'Backspace' && field.value === '' && blocks.length > 1) {
        edit = removeBlock(blocks, index);
      }
    } else if (key === 'Enter' && !(shiftKey || ctrlKey || altKey || metaKey) && isOneLine(block)) {
      edit = insertParagraphAfter(blocks, index);
    }
    if (!edit) return;
    event.preventDefault();
    apply(edit);
  }

  function travel(step: () => boolean): void {
    if (!editor.current) return;
    placeCaret.current = rememberFields(editor.current);
    if (!step()) placeCaret.current = null;
  }

  function handleEditorKey(event: KeyboardEvent): void {
    if (event.defaultPrevented || event.nativeEvent.isComposing || !editor.current) return;
    const step = historyStep(event);
    if (step) {
      event.preventDefault();
      travel(latest.current[step]);
    } else moveBetweenFields(editor.current, event);
  }

  // The browser's menu offers its own undo, which knows only one field.
  useLayoutEffect(() => {
    const element = editor.current;
    const onBeforeInput = (event: InputEvent) => {
      const step = ({ historyUndo: 'onUndo', historyRedo: 'onRedo' } as const)[event.inputType];
      if (!step) return;
      event.preventDefault();
      travel(latest.current[step]);
    };
    element?.addEventListener('beforeinput', onBeforeInput);
    return () => element?.removeEventListener('beforeinput', onBeforeInput);
  });

  const actions = { apply, followSlash, handleBlockKey };
  const latestActions = useRef(actions);
  useLayoutEffect(() => {
    latestActions.current = actions;
  });
  const [events] = useState<BlockEvents>(() => ({
    change(index, block) {
      const blocks = latest.current.document?.blocks ?? [];
      const before = blocks[index];
      if (before) keepBlockKey(before, block);
      latest.current.onDocumentChange({ blocks: blocks.with(index, block) });
    },
    input: (index, event) => latestActions.current.followSlash(index, event),
    keyDown: (index, event) => latestActions.current.handleBlockKey(index, event),
    focus(index) {
      lastFocused.current = index;
    },
    remove: (index) => latestActions.current.apply(removeBlock(latest.current.document?.blocks ?? [], index)),
  }));

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys that all fields of the letter share
    <div ref={editor} className="compose-editor" onKeyDown={handleEditorKey}>
      <div className="editor-toolbar">
        <button
          type="button"
          className="button plain"
          aria-label="Добавить блок"
          aria-haspopup="listbox"
          aria-expanded={menu !== undefined && !menu.range}
          disabled={disabled}
          onKeyDown={handleMenuKey}
          onClick={({ currentTarget }) =>
            setMenu(
              menu && !menu.range
                ? undefined
                : {
                    index: document ? lastFocused.current : -1,
                    anchor: currentTarget,
                    range: undefined,
                    active: 0,
                  },
            )
          }
        >
          <Plus />
          Блок
        </button>
        <span className="note">
          <kbd>/</kbd> в начале строки для выбора блока
        </span>
      </div>
      {document ? (
        <ul className="compose-blocks" aria-label="Содержимое письма">
          {document.blocks.map((block, index) => (
            <ComposeBlockRow
              key={blockKey(block)}
              block={block}
              index={index}
              disabled={disabled}
              events={events}
              menuId={typedIn === index ? menuId : undefined}
              activeOption={typedIn === index ? activeOption : undefined}
            />
          ))}
        </ul>
      ) : (
        <PlainTextField
          text={text}
          disabled={disabled}
          aria-controls={typedIn === -1 ? menuId : undefined}
          aria-activedescendant={typedIn === -1 ? activeOption : undefined}
          onText={props.onTextChange}
          onInput={(event) => followSlash(-1, event)}
          onKeyDown={handleMenuKey}
          onSelect={({ currentTarget }) => props.onCaret(currentTarget.selectionStart)}
        />
      )}
      {menu && (
        <ComposeBlockMenu id={menuId} menu={menu} choices={choices} onChoose={choose} onDismiss={dismiss} />
      )}
    </div>
  );
}

/** They take the caret away from the slash. */
const LEAVING_KEYS = new Set(['ArrowLeft', 'ArrowRight', 'Home', 'End']);

const isOneLine = ({ type }: ComposeBlock) => type !== 'code' && type !== 'preformatted';

function historyStep({ ctrlKey, metaKey, altKey, shiftKey, code }: KeyboardEvent) {
  if (altKey || !(ctrlKey || metaKey)) return undefined;
  if (code === 'KeyZ') return shiftKey ? 'onRedo' : 'onUndo';
  return code === 'KeyY' && !shiftKey ? 'onRedo' : undefined;
}
