import { Trash2 } from 'lucide-react';
import { memo, useLayoutEffect, useRef } from 'react';
import type { ComposeBlock } from '../../../shared/compose/compose-document.ts';
import { isFocusLost } from '../../kit/hands/kept-focus.ts';
import type { BlockEditing } from './block-editing.ts';
import { ComposeBlockFields } from './block-fields.tsx';
import { BLOCK_TYPE_LABELS } from './block-types.ts';
import { isDivisible } from './range-edits.ts';
import { RemoveButton } from './remove-button.tsx';

type Props = {
  block: ComposeBlock;
  index: number;
  disabled: boolean;
  editing: BlockEditing;
};

export const ComposeBlockRow = memo(function ComposeBlockRow({ block, index, disabled, editing }: Props) {
  const row = useRef<HTMLLIElement>(null);
  const fieldsBefore = useRef<Element[]>([]);

  // After a button has added a field, the caret goes into it. After one has removed a field and itself, the focus
  // goes to the last field that remains.
  useLayoutEffect(() => {
    const before = fieldsBefore.current;
    const fields = [...(row.current?.querySelectorAll('textarea') ?? [])];
    fieldsBefore.current = fields;
    // The focus is also lost when the button disables itself, because a table keeps its last row.
    if (fields.length < before.length && isFocusLost()) fields.at(-1)?.focus();
    const { activeElement } = document;
    const isPressed = activeElement instanceof HTMLButtonElement && row.current?.contains(activeElement);
    // React may have moved the pressed button within the list, which takes the focus away.
    const isGone = before.length > 0 && activeElement === document.body;
    if (isPressed || isGone) fields.find((field) => !before.includes(field))?.focus();
  });

  const label = BLOCK_TYPE_LABELS.get(block.type) ?? 'Блок';
  return (
    <li
      ref={row}
      className="compose-block"
      data-type={block.type}
      data-divisible={isDivisible(block) || undefined}
    >
      <div className="block-fields">
        <ComposeBlockFields
          block={block}
          disabled={disabled}
          isFirst={index === 0}
          onChange={(changed) => editing.changeBlock(index, changed)}
        />
      </div>
      <RemoveButton
        label={`Удалить блок «${label}»`}
        title="Удалить блок"
        className="block-remove"
        disabled={disabled}
        onClick={() => editing.removeBlock(index)}
      >
        <Trash2 />
      </RemoveButton>
    </li>
  );
});
