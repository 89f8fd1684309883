import type { ReactNode } from 'react';
import { COMPOSE_COLUMNS, COMPOSE_ITEMS } from '../../../shared/compose/compose-document.ts';
import {
  AddButton,
  type BlockFieldsProps,
  type BlockOf,
  ComposeBlockInput,
  type ItemsBlock,
  RemoveButton,
} from './block-parts.tsx';
import { replaceAt } from './blocks.ts';

export function ListFields({ block, disabled, primary, onChange }: BlockFieldsProps<ItemsBlock>) {
  const { items } = block;
  const change = (next: string[]) => onChange({ ...block, items: next });
  return (
    <ItemRows
      items={items}
      disabled={disabled}
      addLabel="Добавить пункт"
      removeLabel="Удалить пункт"
      onAdd={() => change([...items, ''])}
      onRemove={(index) => change(items.toSpliced(index, 1))}
    >
      {(item, index) => (
        <>
          <span className="item-marker">{block.type === 'numbered-list' ? `${index + 1}.` : '•'}</span>
          <ComposeBlockInput
            label={`Пункт ${index + 1}`}
            placeholder="Пункт списка"
            value={item}
            disabled={disabled}
            primary={index === 0 ? primary : undefined}
            onChange={(text) => change(items.with(index, text))}
          />
        </>
      )}
    </ItemRows>
  );
}

export function ChecklistFields({
  block,
  disabled,
  primary,
  onChange,
}: BlockFieldsProps<BlockOf<'checklist'>>) {
  const { items } = block;
  const change = (next: typeof items) => onChange({ ...block, items: next });
  return (
    <ItemRows
      items={items}
      disabled={disabled}
      addLabel="Добавить задачу"
      removeLabel="Удалить задачу"
      onAdd={() => change([...items, { text: '', checked: false }])}
      onRemove={(index) => change(items.toSpliced(index, 1))}
    >
      {({ text, checked }, index) => (
        <>
          <input
            type="checkbox"
            aria-label={`${checked ? 'Снять отметку с задачи' : 'Отметить задачу'} ${index + 1}`}
            checked={checked}
            disabled={disabled}
            onChange={() => change(replaceAt(items, index, { checked: !checked }))}
          />
          <ComposeBlockInput
            label={`Задача ${index + 1}`}
            placeholder="Новая задача"
            value={text}
            disabled={disabled}
            primary={index === 0 ? primary : undefined}
            onChange={(changed) => change(replaceAt(items, index, { text: changed }))}
          />
        </>
      )}
    </ItemRows>
  );
}

export function DefinitionFields({
  block,
  disabled,
  primary,
  onChange,
}: BlockFieldsProps<BlockOf<'definition-list'>>) {
  const { items } = block;
  const change = (next: typeof items) => onChange({ ...block, items: next });
  return (
    <ItemRows
      items={items}
      disabled={disabled}
      addLabel="Добавить определение"
      removeLabel="Удалить определение"
      onAdd={() => change([...items, { term: '', definition: '' }])}
      onRemove={(index) => change(items.toSpliced(index, 1))}
    >
      {({ term, definition }, index) => (
        <span className="definition-fields">
          <ComposeBlockInput
            label={`Термин ${index + 1}`}
            placeholder="Термин"
            value={term}
            disabled={disabled}
            primary={index === 0 ? primary : undefined}
            onChange={(text) => change(replaceAt(items, index, { term: text }))}
          />
          <ComposeBlockInput
            label={`Определение ${index + 1}`}
            placeholder="Определение"
            value={definition}
            disabled={disabled}
            onChange={(text) => change(replaceAt(items, index, { definition: text }))}
          />
        </span>
      )}
    </ItemRows>
  );
}

type ItemRowsProps<Item> = {
  items: readonly Item[];
  children: (item: Item, index: number) => ReactNode;
  disabled: boolean;
  addLabel: string;
  removeLabel: string;
  onAdd: () => void;
  onRemove: (index: number) => void;
};

function ItemRows<Item>({ items, children, disabled, onRemove, ...rest }: ItemRowsProps<Item>) {
  const { addLabel, removeLabel, onAdd } = rest;
  return (
    <>
      {items.map((item, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: items have nothing but their place
        <div key={index} className="item-row">
          {children(item, index)}
          <RemoveButton
            label={`${removeLabel} ${index + 1}`}
            disabled={disabled || items.length === 1}
            onClick={() => onRemove(index)}
          />
        </div>
      ))}
      <AddButton label={addLabel} disabled={disabled || items.length >= COMPOSE_ITEMS[1]} onClick={onAdd} />
    </>
  );
}

export function ColumnFields({ block, disabled, primary, onChange }: BlockFieldsProps<ItemsBlock>) {
  const { items } = block;
  const change = (next: string[]) => onChange({ ...block, items: next });
  return (
    <>
      <div className="column-fields">
        {items.map((item, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: columns have nothing but their place
          <div key={index} className="item-row">
            <ComposeBlockInput
              label={`Колонка ${index + 1}`}
              placeholder={`Колонка ${index + 1}`}
              rows={2}
              value={item}
              disabled={disabled}
              primary={index === 0 ? primary : undefined}
              onChange={(text) => change(items.with(index, text))}
            />
            <RemoveButton
              label={`Удалить колонку ${index + 1}`}
              disabled={disabled || items.length <= COMPOSE_COLUMNS[0]}
              onClick={() => change(items.toSpliced(index, 1))}
            />
          </div>
        ))}
      </div>
      <AddButton
        label="Добавить колонку"
        disabled={disabled || items.length >= COMPOSE_COLUMNS[1]}
        onClick={() => change([...items, ''])}
      />
    </>
  );
}
