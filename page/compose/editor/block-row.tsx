import { Trash2 } from 'lucide-react';
import { memo, useLayoutEffect, useRef } from 'react';
import type { ComposeBlock } from '../../../shared/compose/compose-document.ts';
import { IconButton } from '../../kit/icon-button.tsx';
import type { BlockEditing } from './block-editing.ts';
import { ComposeBlockFields } from './block-fields.tsx';
import type { PrimaryProps } from './block-parts.tsx';
import { BLOCK_TYPE_LABELS } from './block-types.ts';

type Props = {
  block: ComposeBlock;
  index: number;
  disabled: boolean;
  editing: BlockEditing;
  /** The open menu that belongs to this block's field. */
  menuId: string | undefined;
  activeOption: string | undefined;
};

export const ComposeBlockRow = memo(function ComposeBlockRow(props: Props) {
  const { block, index, disabled, editing, menuId, activeOption } = props;
  const row = useRef<HTMLLIElement>(null);
  const fieldsBefore = useRef<Set<Element>>(null);

  // The field that a press on "add" has made gets the caret.
  useLayoutEffect(() => {
    const known = fieldsBefore.current;
    fieldsBefore.current = null;
    if (known)
      fieldsOf(row.current)
        .find((field) => !known.has(field))
        ?.focus();
  });

  const isLetterStart = index === 0 && block.type === 'paragraph';
  const primary: PrimaryProps = {
    'data-primary': true,
    ...(isLetterStart && { 'aria-label': 'Текст письма' }),
    'aria-controls': menuId,
    'aria-activedescendant': activeOption,
    onInput: (event) => editing.followInput(index, event),
    onKeyDown: (event) => editing.handleBlockKey(index, event),
  };
  const label = BLOCK_TYPE_LABELS.get(block.type) ?? 'Блок';
  return (
    <li
      ref={row}
      className="compose-block"
      data-type={block.type}
      onFocus={() => editing.noteFocus(index)}
      onClickCapture={({ target }) => {
        if (target instanceof Element && target.closest('[data-adds]')) {
          fieldsBefore.current = new Set(fieldsOf(row.current));
        }
      }}
    >
      <div className="block-fields">
        <ComposeBlockFields
          block={block}
          disabled={disabled}
          primary={primary}
          onChange={(changed) => editing.changeBlock(index, changed)}
        />
      </div>
      <IconButton
        label={`Удалить блок «${label}»`}
        className="small block-remove"
        disabled={disabled}
        onClick={() => editing.removeBlock(index)}
      >
        <Trash2 />
      </IconButton>
    </li>
  );
});

const fieldsOf = (row: HTMLElement | null) => [...(row?.querySelectorAll('textarea') ?? [])];
