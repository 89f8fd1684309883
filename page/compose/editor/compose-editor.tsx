import { Plus } from 'lucide-react';
import { useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import type { ComposeDocument } from '../../../shared/compose/compose-document.ts';
import { BlockEditing } from './block-editing.ts';
import { blockKey } from './block-identity.ts';
import { blockOptionId, ComposeBlockMenu } from './block-menu.tsx';
import type { BlockMenuState } from './block-menu-place.ts';
import { ComposeBlockRow } from './block-row.tsx';
import { matchComposeBlockTypes } from './block-types.ts';
import { PlainTextField } from './plain-text-field.tsx';
import './editor.css';

export type ComposeEditorProps = {
  text: string;
  document: ComposeDocument | undefined;
  disabled: boolean;
  onTextChange: (text: string) => void;
  /** Answers whether the document is accepted. */
  onDocumentChange: (document: ComposeDocument) => boolean;
  onCaret: (position: number) => void;
  /** A change would make too many blocks. */
  onLimit: () => void;
  /** They answer whether there was anything to take back or to repeat. */
  onUndo: () => boolean;
  onRedo: () => boolean;
};

/** The letter's text: one plain field until the first block is chosen, and a list of blocks from then on. */
export function ComposeEditor(props: ComposeEditorProps) {
  const { text, document, disabled, onTextChange, onCaret } = props;
  const [menu, setMenu] = useState<BlockMenuState>();
  const [editing] = useState(() => new BlockEditing(setMenu));
  const editor = useRef<HTMLDivElement>(null);
  const menuId = useId();
  useLayoutEffect(() => {
    if (editor.current) editing.update({ ...props, menu, editor: editor.current });
  });
  useEffect(() => replaceBrowserHistory(editor.current, editing), [editing]);
  if (disabled && menu) setMenu(undefined);

  const choices = menu ? matchComposeBlockTypes(menu.range?.query ?? '') : [];
  const highlighted = menu && choices[menu.active];
  /** How the field in which the menu was opened points at it. */
  const menuReferences = (index: number) => {
    const isOwner = menu?.range !== undefined && menu.index === index;
    return {
      menuId: isOwner ? menuId : undefined,
      activeOption: isOwner && highlighted ? blockOptionId(menuId, highlighted.type) : undefined,
    };
  };
  const plain = menuReferences(-1);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys that all fields of the letter share
    <div ref={editor} className="compose-editor" onKeyDown={editing.handleEditorKey}>
      <div className="editor-toolbar">
        <button
          type="button"
          className="button plain"
          aria-label="Добавить блок"
          aria-haspopup="listbox"
          aria-expanded={menu !== undefined && !menu.range}
          disabled={disabled}
          onKeyDown={editing.handleMenuKey}
          onClick={({ currentTarget }) => editing.toggleMenu(currentTarget)}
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
              editing={editing}
              {...menuReferences(index)}
            />
          ))}
        </ul>
      ) : (
        <PlainTextField
          text={text}
          disabled={disabled}
          aria-controls={plain.menuId}
          aria-activedescendant={plain.activeOption}
          onText={onTextChange}
          onInput={(event) => editing.followInput(-1, event)}
          onKeyDown={editing.handleMenuKey}
          onSelect={({ currentTarget }) => onCaret(currentTarget.selectionStart)}
        />
      )}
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

/** The browser's menu offers an undo of its own, which knows only one field. */
function replaceBrowserHistory(editor: HTMLElement | null, editing: BlockEditing): () => void {
  const watching = new AbortController();
  editor?.addEventListener(
    'beforeinput',
    (event) => {
      const step = ({ historyUndo: 'onUndo', historyRedo: 'onRedo' } as const)[event.inputType];
      if (!step) return;
      event.preventDefault();
      editing.travel(step);
    },
    { signal: watching.signal },
  );
  return () => watching.abort();
}
