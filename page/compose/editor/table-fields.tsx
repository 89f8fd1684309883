/*
 * Shows a table block of a letter as a grid of inputs whose first row holds the column headings.
 * Nothing is stored here: each edit builds a new block from the rows in the props and hands it to
 * onChange, so the result is visible only once the parent passes it back in. Rows and columns are
 * added and removed at the end only, and the size limits are kept by disabling the buttons.
 */
import { Plus, TableColumnsSplit, TableRowsSplit } from 'lucide-react';
import { COMPOSE_TABLE_COLUMNS, COMPOSE_TABLE_ROWS } from '../../../shared/compose/compose-document.ts';
import { IconButton } from '../../kit/controls/icon-button.tsx';
import { type BlockFieldsProps, type BlockOf, ComposeBlockInput } from './block-input.tsx';

export function TableFields({ block, disabled, onChange }: BlockFieldsProps<BlockOf<'table'>>) {
  const { rows } = block;
  // The first row stands for the whole table. The column buttons change all rows alike, so rows of
  // equal length stay equal.
  const width = rows[0]?.length ?? 0;
  const change = (next: string[][]) => onChange({ ...block, rows: next });
  // Array.with copies, so the old rows stay untouched. Changing row 1, column 0 of [[A, B], [1,
  // 2]] to 5 gives [[A, B], [5, 2]].
  const cell = (text: string, row: number, column: number) => (
    <ComposeBlockInput
      label={row === 0 ? `Заголовок столбца ${column + 1}` : `Строка ${row + 1}, столбец ${column + 1}`}
      value={text}
      disabled={disabled}
      onChange={(changed) => change(rows.with(row, (rows[row] ?? []).with(column, changed)))}
    />
  );
  return (
    <>
      <div className="table-scroll">
        <table aria-label="Таблица письма">
          <tbody>
            {rows.map((row, rowIndex) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: cells have no id, only a position
              <tr key={rowIndex}>
                {row.map((text, column) => {
                  // The capital letter matters: JSX would take a lower-case name for a literal
                  // tag.
                  const Cell = rowIndex === 0 ? 'th' : 'td';
                  // biome-ignore lint/suspicious/noArrayIndexKey: cells have no id, only a position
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
        <IconButton
          label="Удалить последнюю строку"
          className="small"
          disabled={disabled || rows.length === 1}
          onClick={() => change(rows.slice(0, -1))}
        >
          <TableRowsSplit />
        </IconButton>
        <IconButton
          label="Удалить последний столбец"
          className="small"
          disabled={disabled || width === 1}
          onClick={() => change(rows.map((row) => row.slice(0, -1)))}
        >
          <TableColumnsSplit />
        </IconButton>
      </div>
    </>
  );
}

type AddButtonProps = { label: string; disabled: boolean; onClick: () => void };

/**
 * The rest carries disabled to the native button, which then ignores clicks.
 */
const AddButton = ({ label, ...rest }: AddButtonProps) => (
  <button type="button" className="block-add" {...rest}>
    <Plus />
    {label}
  </button>
);
