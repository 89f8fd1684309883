import { Trash2 } from 'lucide-react';
import { type FormEvent, type KeyboardEvent, memo, useLayoutEffect, useRef } from 'react';
import type { ComposeBlock } from '../../shared/compose/compose-document.ts';
import { IconButton } from '../kit/icon-button.tsx';
import { BLOCK_TYPE_LABELS } from './block-types.ts';
import { ComposeBlockFields, type PrimaryProps } from './compose-block-fields.tsx';

/** What a field tells its editor. The same for the whole life of the editor, so that one key press draws one block. */
export type BlockEvents = {
  change: (index: number, block: ComposeBlock) => void;
  input: (index: number, event: FormEvent<HTMLTextAreaElement>) => void;
  keyDown: (index: number, event: KeyboardEvent<HTMLElement>) => void;
  focus: (index: number) => void;
  remove: (index: number) => void;
};

/** How a field points at the menu it owns. */
export type MenuReferences = Pick<PrimaryProps, 'aria-controls' | 'aria-activedescendant'>;

type Props = {
  block: ComposeBlock;
  index: number;
  disabled: boolean;
  events: BlockEvents;
  menuId: string | undefined;
  activeOption: string | undefined;
};

export const ComposeBlockRow = memo(function ComposeBlockRow(props: Props) {
  const { block, index, disabled, events, menuId, activeOption } = props;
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
    onInput: (event) => events.input(index, event),
    onKeyDown: (event) => events.keyDown(index, event),
  };
  const label = BLOCK_TYPE_LABELS.get(block.type) ?? 'Блок';
  return (
    <li
      ref={row}
      className="compose-block"
      data-type={block.type}
      onFocus={() => events.focus(index)}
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
          onChange={(changed) => events.change(index, changed)}
        />
      </div>
      <IconButton
        label={`Удалить блок «${label}»`}
        className="small block-remove"
        disabled={disabled}
        onClick={() => events.remove(index)}
      >
        <Trash2 />
      </IconButton>
    </li>
  );
});

const fieldsOf = (row: HTMLElement | null) => [...(row?.querySelectorAll('textarea') ?? [])];
