/*
 * Draws one field for each column of a block, with buttons that remove a column or add an empty
 * one. It keeps no state: each edit builds the next list of texts and hands a whole new block to
 * onChange.
 */
import { Plus, X } from 'lucide-react';
import { COMPOSE_COLUMNS } from '../../../shared/compose/compose-document.ts';
import { IconButton } from '../../kit/controls/icon-button.tsx';
import { type BlockFieldsProps, type BlockOf, ComposeBlockInput } from './block-input.tsx';
import { RemoveButton } from './remove-button.tsx';

export function ColumnFields({ block, disabled, onChange }: BlockFieldsProps<BlockOf<'columns'>>) {
  const { items } = block;
  // Callers build the next list with copying methods, so the list in the props is never changed.
  // The buttons keep its length in bounds: removing stops at the first number of COMPOSE_COLUMNS,
  // adding at the second.
  const change = (next: string[]) => onChange({ ...block, items: next });
  return (
    <div className="column-fields">
      {items.map((item, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: columns have no id, only a position
        <div key={index} className="item-row">
          <ComposeBlockInput
            label={`Колонка ${index + 1}`}
            placeholder={`Колонка ${index + 1}`}
            rows={2}
            value={item}
            disabled={disabled}
            onChange={(text) => change(items.with(index, text))}
          />
          <RemoveButton
            label={`Удалить колонку ${index + 1}`}
            disabled={disabled || items.length <= COMPOSE_COLUMNS[0]}
            onClick={() => change(items.toSpliced(index, 1))}
          >
            <X />
          </RemoveButton>
        </div>
      ))}
      <IconButton
        label="Добавить колонку"
        className="small block-add-field"
        disabled={disabled || items.length >= COMPOSE_COLUMNS[1]}
        onClick={() => change([...items, ''])}
      >
        <Plus />
      </IconButton>
    </div>
  );
}
