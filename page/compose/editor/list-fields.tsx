/*
 * Draws the editable rows of lists, checklists and definition lists. The components hold no state
 * of their own: an edit builds a new array of items, puts it into a copy of the block and passes
 * that to onChange, and the new text appears once the block comes back through the props. ItemRows
 * supplies the add and remove buttons around whatever its children function draws for an item.
 * Items are known only by position, so the callbacks work with zero-based indexes while the labels
 * count from one.
 */
import { Plus, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { COMPOSE_ITEMS, type ListBlock } from '../../../shared/compose/compose-document.ts';
import { IconButton } from '../../kit/controls/icon-button.tsx';
import { type BlockFieldsProps, type BlockOf, ComposeBlockInput } from './block-input.tsx';
import { replaceAt } from './blocks.ts';
import { itemsOf, itemText, newItem, withItems, withItemText } from './list-items.ts';
import { RemoveButton } from './remove-button.tsx';

/**
 * The item and remove texts get the row's number appended, as in "Пункт 2"; the hint and add texts
 * are used as they stand.
 */
const ITEM_TEXTS = { item: 'Пункт', hint: 'Пункт списка', add: 'Добавить пункт', remove: 'Удалить пункт' };
const TASK_TEXTS = { item: 'Задача', hint: 'Новая задача', add: 'Добавить задачу', remove: 'Удалить задачу' };

/**
 * The shape of an item decides what stands before its text: a string gets a number or a bullet, an
 * object gets a checkbox. Numbers are computed from the index, so after removing the second of
 * three items the former "3." shows as "2.".
 */
export function ListFields({ block, disabled, onChange }: BlockFieldsProps<ListBlock>) {
  const items = itemsOf(block);
  const texts = block.type === 'checklist' ? TASK_TEXTS : ITEM_TEXTS;
  // Callers pass a fresh array made by spreading, toSpliced or with, so the items of the current
  // block are never changed in place.
  const change = (next: typeof items) => onChange(withItems(block, next));
  return (
    <ItemRows
      items={items}
      disabled={disabled}
      addLabel={texts.add}
      removeLabel={texts.remove}
      onAdd={() => change([...items, newItem(block)])}
      onRemove={(index) => change(items.toSpliced(index, 1))}
    >
      {(item, index) => (
        <>
          {typeof item === 'string' ? (
            <span className="item-marker">{block.type === 'numbered-list' ? `${index + 1}.` : '•'}</span>
          ) : (
            <input
              type="checkbox"
              aria-label={`${item.checked ? 'Снять отметку с задачи' : 'Отметить задачу'} ${index + 1}`}
              checked={item.checked}
              disabled={disabled}
              onChange={() => change(items.with(index, { ...item, checked: !item.checked }))}
            />
          )}
          <ComposeBlockInput
            label={`${texts.item} ${index + 1}`}
            placeholder={texts.hint}
            value={itemText(item)}
            disabled={disabled}
            onChange={(text) => change(items.with(index, withItemText(item, text)))}
          />
        </>
      )}
    </ItemRows>
  );
}

/**
 * Each row edits two texts of one item, and each input hands replaceAt only the key it changes, so
 * typing a term passes no definition along.
 */
export function DefinitionFields({
  block,
  disabled,
  onChange,
}: BlockFieldsProps<BlockOf<'definition-list'>>) {
  const { items } = block;
  // The spread carries over the block's other properties; only the items are replaced.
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
  /**
   * Draws the middle of a row, before the buttons; the index is zero-based.
   */
  children: (item: Item, index: number) => ReactNode;
  disabled: boolean;
  addLabel: string;
  removeLabel: string;
  /**
   * Takes no index because both callers append to the end, which is why the button is drawn only
   * in the last row.
   */
  onAdd: () => void;
  onRemove: (index: number) => void;
};

/**
 * An empty array would draw nothing, not even the add button, so removal is disabled when one item
 * is left. Adding stops once the count reaches COMPOSE_ITEMS[1], the limit that splitItem also
 * checks.
 */
function ItemRows<Item>({ items, children, disabled, onRemove, ...rest }: ItemRowsProps<Item>) {
  const { addLabel, removeLabel, onAdd } = rest;
  // With the index as key, removing the first of three rows unmounts the third element, and the
  // other two receive the remaining items as new props. Whatever a row's elements keep themselves,
  // such as focus, therefore stays with the position and not with the item.
  return items.map((item, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: items have no id, only a position
    <div key={index} className="item-row">
      {children(item, index)}
      {index === items.length - 1 && (
        <IconButton
          label={addLabel}
          className="small block-add-field"
          disabled={disabled || items.length >= COMPOSE_ITEMS[1]}
          onClick={onAdd}
        >
          <Plus />
        </IconButton>
      )}
      <RemoveButton
        label={`${removeLabel} ${index + 1}`}
        disabled={disabled || items.length === 1}
        onClick={() => onRemove(index)}
      >
        <X />
      </RemoveButton>
    </div>
  ));
}
