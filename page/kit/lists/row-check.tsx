import type { ComponentProps } from 'react';

/** The checkbox of an `EntryRow`. A click anywhere in the row toggles it. */
export function RowCheck(input: Omit<ComponentProps<'input'>, 'type'> & { 'aria-label': string }) {
  return (
    <label className="row-check">
      <input {...input} type="checkbox" />
    </label>
  );
}
