/*
 * Draws the editing fields for one block of a letter and reports each edit as a whole new block.
 * ComposeBlockFields picks a component by the block's type. The block belongs to the parent: the
 * fields are controlled, so a change builds a copy, hands it to `onChange`, and becomes visible
 * when the parent renders that copy. One element of the block receives `primary`, which carries
 * the editor's own handlers. Buttons that add or remove parts are disabled at the size limits, and
 * this is what keeps a block within them while it is edited here.
 */
import { Plus, TableColumnsSplit, TableRowsSplit, X } from 'lucide-react';
import type { ComponentProps, KeyboardEvent, ReactNode } from 'react';
import {
  COMPOSE_COLUMNS,
  COMPOSE_ITEMS,
  COMPOSE_TABLE_COLUMNS,
  COMPOSE_TABLE_ROWS,
  COMPOSE_TEXT_MAX,
  COMPOSE_URL_MAX,
  type ComposeBlock,
  type ComposeLinkType,
} from '../../shared/compose/compose-document.ts';
import { IconButton } from '../kit/icon-button.tsx';
import { BLOCK_TYPE_LABELS } from './block-types.ts';
import { isLinkType, replaceAt } from './blocks.ts';

/** What the editor adds to the field in which blocks are named and left. */
export type PrimaryProps = Omit<ComponentProps<'textarea'>, 'value' | 'onChange' | 'children'> & {
  'data-primary': true;
};

/**
 * Apart from the label, value, handler and `primary`, these props go to the textarea unchanged.
 */
type FieldProps = {
  label: string;
  value: string;
  onChange: (text: string) => void;
  placeholder?: string;
  rows?: number;
  disabled: boolean;
  /**
   * Set for one field of a block and undefined for the others, so the editor finds a single place
   * per block to attach to.
   */
  primary?: PrimaryProps | undefined;
};

/** A field that is as high as its text. */
function ComposeBlockInput({ label, value, onChange, primary, ...rest }: FieldProps) {
  // The order of the props matters. `rest` comes after the default of one row, so a caller can ask
  // for more, and `primary` comes last, so its props win over the earlier ones. Its type leaves
  // out `value` and `onChange`, which keeps it from replacing the text or its handler.
  return (
    <textarea
      rows={1}
      {...rest}
      aria-label={label}
      maxLength={COMPOSE_TEXT_MAX}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      {...primary}
    />
  );
}

/**
 * `block` is narrowed to the type that a component can edit, while `onChange` takes any block, so
 * the same callback can be passed down to each of them.
 */
export type BlockFieldsProps<Block extends ComposeBlock = ComposeBlock> = {
  block: Block;
  disabled: boolean;
  primary: PrimaryProps;
  onChange: (block: ComposeBlock) => void;
};
/**
 * Picks the member of the union with this type, for example BlockOf<'table'> for the block that
 * has `rows`.
 */
type BlockOf<Type extends ComposeBlock['type']> = Extract<ComposeBlock, { type: Type }>;
/** A list or columns. */
type ItemsBlock = Extract<ComposeBlock, { items: string[] }>;

/** The fields of one block, by its type. */
export function ComposeBlockFields({ block, ...rest }: BlockFieldsProps) {
  // Link-like blocks are taken out before the switch, which narrows the union for the cases below.
  // What reaches the default must fit TextBlock: a new block type of another shape fails to
  // compile there until it gets a case, but one with just a text is accepted silently.
  if (isLinkBlock(block)) return <LinkFields block={block} {...rest} />;
  switch (block.type) {
    case 'divider':
      return <Divider {...rest} />;
    case 'bulleted-list':
    case 'numbered-list':
      return <ListFields block={block} {...rest} />;
    case 'checklist':
      return <ChecklistFields block={block} {...rest} />;
    case 'definition-list':
      return <DefinitionFields block={block} {...rest} />;
    case 'columns':
      return <ColumnFields block={block} {...rest} />;
    case 'table':
      return <TableFields block={block} {...rest} />;
    case 'details':
      return <DetailsFields block={block} {...rest} />;
    default:
      return <TextFields block={block} {...rest} />;
  }
}

/**
 * The guard narrows the whole block. Calling isLinkType on `block.type` directly would not give
 * TypeScript the `url` field of the block.
 */
const isLinkBlock = (block: ComposeBlock): block is BlockOf<ComposeLinkType> => isLinkType(block.type);

/**
 * The `never` fields shut out blocks that have a text along with an address or a title, as these
 * need a second field.
 */
type TextBlock = Extract<ComposeBlock, { text: string; url?: never; title?: never }>;

function TextFields({ block, disabled, primary, onChange }: BlockFieldsProps<TextBlock>) {
  const label = BLOCK_TYPE_LABELS.get(block.type) ?? 'Текст';
  // Code and preformatted text begin with three rows instead of one.
  const isCode = block.type === 'code' || block.type === 'preformatted';
  return (
    <ComposeBlockInput
      label={label}
      placeholder={label}
      rows={isCode ? 3 : 1}
      value={block.text}
      disabled={disabled}
      primary={primary}
      onChange={(text) => onChange({ ...block, text })}
    />
  );
}

/**
 * A divider has no text, so a focusable group stands in for the textarea and lets the keyboard
 * reach the block.
 */
function Divider({ disabled, primary }: Omit<BlockFieldsProps, 'block'>) {
  // The handlers are typed for a textarea, hence the cast. Just these two are taken over from
  // `primary`; a prop that is added to it later has no effect on dividers unless it is passed on
  // here as well.
  const { onKeyDown, onFocus } = primary as unknown as ComponentProps<'div'>;
  // A div has no `disabled` attribute. A tabIndex of -1 takes it out of the tab order instead.
  return (
    <div
      role="group"
      aria-label="Разделитель"
      tabIndex={disabled ? -1 : 0}
      data-primary
      className="divider-block"
      onKeyDown={onKeyDown}
      onFocus={onFocus}
    >
      <hr />
    </div>
  );
}

function ListFields({ block, disabled, primary, onChange }: BlockFieldsProps<ItemsBlock>) {
  const { items } = block;
  // `next` must be a new array, because `items` still belongs to the parent's block. The callers
  // use a spread, `toSpliced` and `with`, which all copy: removing index 0 from ['a', 'b'] passes
  // on ['b'] and leaves the old list as it was.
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

/**
 * Works like ListFields, but an item is an object with a text and a tick. Each control hands
 * replaceAt just the field that it changes, and a new task starts empty and unticked.
 */
function ChecklistFields({ block, disabled, primary, onChange }: BlockFieldsProps<BlockOf<'checklist'>>) {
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

/**
 * Each item has two fields, and `primary` goes to the first term. The definition beside it never
 * receives it, even in the first row.
 */
function DefinitionFields({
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

/**
 * The rows know nothing about the kind of item. The caller draws the fields through `children` and
 * makes the changes in `onAdd` and `onRemove`; the row contributes the index.
 */
type ItemRowsProps<Item> = {
  items: readonly Item[];
  children: (item: Item, index: number) => ReactNode;
  disabled: boolean;
  addLabel: string;
  removeLabel: string;
  onAdd: () => void;
  onRemove: (index: number) => void;
};

/**
 * Shared by lists, checklists and definitions. The last remaining item can't be removed, so the
 * field with `primary` stays in place, and adding stops at the upper limit in COMPOSE_ITEMS. Rows
 * are keyed by index: after row 1 of three is removed, React reuses its elements for the item that
 * moves up. This works because the fields take their content from props; state kept inside a row
 * would stay behind with the wrong item.
 */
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

/**
 * Doesn't use ItemRows, because the columns share a wrapper of their own and have a lower limit
 * from COMPOSE_COLUMNS rather than one item. The comparison is `<=`, so a block that already has
 * fewer columns can't lose another one.
 */
function ColumnFields({ block, disabled, primary, onChange }: BlockFieldsProps<ItemsBlock>) {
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

/**
 * Rows and columns are added and removed at the end only. Column changes go through each row, so a
 * table whose rows are equally long stays that way.
 */
function TableFields({ block, disabled, primary, onChange }: BlockFieldsProps<BlockOf<'table'>>) {
  const { rows } = block;
  // The first row sets the width for the whole table. With three cells there, a new row is ['',
  // '', ''], and the column limits are checked against 3.
  const width = rows[0]?.length ?? 0;
  const change = (next: string[][]) => onChange({ ...block, rows: next });
  // Copies the outer array and the edited row, and reuses the other rows. Typing 'x' at row 1,
  // column 0 of [['a', 'b'], ['c', 'd']] gives [['a', 'b'], ['x', 'd']]. Indexes count from 0,
  // while the labels count from 1 and name row 0 as the column headings.
  const cell = (text: string, row: number, column: number) => (
    <ComposeBlockInput
      label={row === 0 ? `Заголовок столбца ${column + 1}` : `Строка ${row + 1}, столбец ${column + 1}`}
      value={text}
      disabled={disabled}
      primary={row === 0 && column === 0 ? primary : undefined}
      onChange={(changed) => change(rows.with(row, (rows[row] ?? []).with(column, changed)))}
    />
  );
  return (
    <>
      <div className="table-scroll">
        <table aria-label="Таблица письма">
          <tbody>
            {rows.map((row, rowIndex) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: cells have nothing but their place
              <tr key={rowIndex}>
                {row.map((text, column) => {
                  // The first row is the heading, in line with the labels made by `cell`. It can't
                  // be removed, since the button for rows is disabled when one is left.
                  const Cell = rowIndex === 0 ? 'th' : 'td';
                  // biome-ignore lint/suspicious/noArrayIndexKey: cells have nothing but their place
                  return <Cell key={column}>{cell(text, rowIndex, column)}</Cell>;
                })}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      <div className="table-controls">
        <AddButton
          label="Добавить строку"
          disabled={disabled || rows.length >= COMPOSE_TABLE_ROWS[1]}
          onClick={() => change([...rows, Array.from({ length: width }, () => '')])}
        />
        <AddButton
          label="Добавить столбец"
          disabled={disabled || width >= COMPOSE_TABLE_COLUMNS[1]}
          onClick={() => change(rows.map((row) => [...row, '']))}
        />
        <RemoveButton
          label="Удалить последнюю строку"
          icon={<TableRowsSplit />}
          disabled={disabled || rows.length === 1}
          onClick={() => change(rows.slice(0, -1))}
        />
        <RemoveButton
          label="Удалить последний столбец"
          icon={<TableColumnsSplit />}
          disabled={disabled || width === 1}
          onClick={() => change(rows.map((row) => row.slice(0, -1)))}
        />
      </div>
    </>
  );
}

/**
 * The title is the primary field, so the editor's handlers are attached there and not to the
 * explanation below it.
 */
function DetailsFields({ block, disabled, primary, onChange }: BlockFieldsProps<BlockOf<'details'>>) {
  return (
    <>
      <ComposeBlockInput
        label="Заголовок пояснения"
        placeholder="Заголовок"
        value={block.title}
        disabled={disabled}
        primary={primary}
        onChange={(title) => onChange({ ...block, title })}
      />
      <ComposeBlockInput
        label="Пояснение"
        placeholder="Пояснение"
        rows={2}
        value={block.text}
        disabled={disabled}
        onChange={(text) => onChange({ ...block, text })}
      />
    </>
  );
}

/**
 * The Record type demands an entry for each link type, so a new one doesn't compile until it has a
 * label here.
 */
const LINK_TEXT_LABELS: Record<ComposeLinkType, string> = {
  link: 'Текст ссылки',
  button: 'Текст кнопки',
  image: 'Описание изображения',
  video: 'Название видео',
  audio: 'Название аудио',
  file: 'Название файла',
};

/**
 * The text is the primary field. The address is a plain one-line input with a length limit of its
 * own, which is why it needs keepFromSending for Enter. The address is passed on exactly as typed,
 * including unfinished ones.
 */
function LinkFields({ block, disabled, primary, onChange }: BlockFieldsProps<BlockOf<ComposeLinkType>>) {
  const label = LINK_TEXT_LABELS[block.type];
  return (
    <>
      <ComposeBlockInput
        label={label}
        placeholder={label}
        value={block.text}
        disabled={disabled}
        primary={primary}
        onChange={(text) => onChange({ ...block, text })}
      />
      <input
        className="block-address"
        aria-label="Адрес ссылки"
        placeholder="https://"
        inputMode="url"
        autoComplete="off"
        spellCheck={false}
        maxLength={COMPOSE_URL_MAX}
        value={block.url}
        disabled={disabled}
        onChange={(event) => onChange({ ...block, url: event.target.value })}
        onKeyDown={keepFromSending}
      />
    </>
  );
}

/** Enter in a one-line field would send the letter. */
export function keepFromSending(event: KeyboardEvent): void {
  // Cancels just the browser's default action, which is to submit the form. The event still
  // bubbles, so handlers further up see the key.
  if (event.key === 'Enter') event.preventDefault();
}

type ButtonProps = { label: string; disabled: boolean; onClick: () => void };

/**
 * The explicit button type matters, because a button inside a form submits it by default.
 */
const AddButton = ({ label, disabled, onClick }: ButtonProps) => (
  <button type="button" className="block-add" disabled={disabled} data-adds onClick={onClick}>
    <Plus />
    {label}
  </button>
);

/**
 * List and column rows use the default cross. The table passes its own icons to tell removing a
 * row from removing a column.
 */
const RemoveButton = ({ label, disabled, onClick, icon = <X /> }: ButtonProps & { icon?: ReactNode }) => (
  <IconButton label={label} className="small" disabled={disabled} onClick={onClick}>
    {icon}
  </IconButton>
);
