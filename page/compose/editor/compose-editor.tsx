/*
 * Draws the text of a letter with its toolbar and block menu, and routes input from the fields
 * inside it to a single BlockEditing object. That object outlives renders: after each commit it
 * receives the current props, menu and root element, and it changes the menu through setMenu,
 * which causes the next render. Most events reach it through React handlers on the root element,
 * while takeInput attaches native listeners for composition and beforeinput.
 */
import { Plus } from 'lucide-react';
import { useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { BlockEditing, type ComposeEditorProps } from './block-editing.ts';
import { blockKey } from './block-identity.ts';
import { ComposeBlockMenu } from './block-menu.tsx';
import type { BlockMenuState } from './block-menu-place.ts';
import { ComposeBlockRow } from './block-row.tsx';
import { matchComposeBlockTypes } from './block-types.ts';
import { PlainTextField } from './plain-text-field.tsx';
import './editor.css';

/** The letter's text: one plain field until the first block is chosen, and a list of blocks from then on. */
export function ComposeEditor(props: ComposeEditorProps) {
  const { text, document, disabled, isHidden, onTextChange, onCaret } = props;
  const [menu, setMenu] = useState<BlockMenuState>();
  // The initializer function runs only for the first render's state, so the same object serves the
  // component from then on. Its methods are passed below as bare references, so they must work
  // without being called on the object.
  const [editing] = useState(() => new BlockEditing(setMenu));
  const editor = useRef<HTMLDivElement>(null);
  const menuId = useId();
  // Without a dependency list this runs after every commit, and as a layout effect it does so
  // before the browser paints. With a passive effect, a key pressed in between could be handled
  // with outdated props or menu.
  useLayoutEffect(() => {
    if (editor.current) editing.update({ ...props, menu, editor: editor.current });
  });
  useEffect(() => takeInput(editor.current, editing), [editing]);
  // Setting state while rendering makes React render again at once, before the children. The check
  // for an open menu ends the loop, since the second pass finds it undefined.
  if ((disabled || isHidden) && menu) setMenu(undefined);

  // A menu without a range, the kind the toolbar button shows as expanded, is matched against an
  // empty query.
  const choices = menu ? matchComposeBlockTypes(menu.range?.query ?? '') : [];

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys that all fields of the letter share
    <div
      ref={editor}
      className="compose-editor"
      hidden={isHidden}
      onFocus={editing.noteFocus}
      onKeyDown={editing.handleKey}
      onInput={editing.followInput}
      onPaste={editing.handlePaste}
      onCopy={editing.handleCopy}
      onCut={editing.handleCopy}
      onMouseDown={editing.handleMouseDown}
      onDragStart={editing.handleDrag}
      onDragEnd={editing.handleDrag}
      onDragOver={editing.handleDrag}
      onDrop={editing.handleDrag}
    >
      {document ? (
        <ul className="compose-blocks" aria-label="Содержимое письма">
          {document.blocks.map((block, index) => (
            <ComposeBlockRow
              key={blockKey(block)}
              block={block}
              index={index}
              disabled={disabled}
              editing={editing}
            />
          ))}
        </ul>
      ) : (
        <PlainTextField
          text={text}
          disabled={disabled}
          onText={onTextChange}
          onSelect={({ currentTarget }) => onCaret(currentTarget.selectionStart)}
        />
      )}
      <div className="range-marks" aria-hidden="true" />
      {/* The toolbar is drawn above the text but comes after it in the tab order, so that Tab leads from the subject
          into the letter. */}
      <div className="editor-toolbar">
        <button
          type="button"
          className="button plain"
          aria-label="Добавить блок"
          aria-haspopup="listbox"
          aria-expanded={menu !== undefined && !menu.range}
          disabled={disabled}
          onClick={({ currentTarget }) => editing.toggleMenu(currentTarget)}
        >
          <Plus />
          Блок
        </button>
        <span className="note">
          <kbd>/</kbd> в начале строки для выбора блока
        </span>
      </div>
      {menu && (
        <ComposeBlockMenu
          id={menuId}
          menu={menu}
          choices={choices}
          onChoose={editing.choose}
          onDismiss={editing.dismissMenu}
        />
      )}
    </div>
  );
}

/** Handles undo and long text itself: the browser undoes only within one field, and silently cuts off long text. */
function takeInput(editor: HTMLElement | null, editing: BlockEditing): () => void {
  // One signal covers all three listeners, so a single abort detaches them.
  const watching = new AbortController();
  for (const step of ['compositionstart', 'compositionend'] as const) {
    editor?.addEventListener(step, (event) => editing.handleComposition(event), { signal: watching.signal });
  }
  // React's onBeforeInput is a synthetic event that does not mirror the native one, so the
  // listener is added directly to get inputType for undo and redo.
  editor?.addEventListener(
    'beforeinput',
    (event) => {
      // For example, historyUndo gives onUndo, while insertText gives undefined and goes to
      // handleInput.
      const step = ({ historyUndo: 'onUndo', historyRedo: 'onRedo' } as const)[event.inputType];
      if (!step) return editing.handleInput(event);
      // Cancelled first, so that the browser does not also undo or redo within the field.
      event.preventDefault();
      editing.travel(step);
    },
    { signal: watching.signal },
  );
  return () => watching.abort();
}
