import { type ComponentProps, useState } from 'react';
import { TextField } from './text-field.tsx';
import { createTypedParts } from './typed-parts.ts';

type Props = Omit<ComponentProps<typeof TextField>, 'type' | 'max'> & {
  type: 'date' | 'datetime-local';
  value: string;
};

/** Earlier years are unfinished: while 2026 is typed, the field holds 2, 20 and 202. */
const FIRST_DAY = '1900-01-01';
/** Without `max` the year takes six digits, including those of the time typed after it. */
const LAST_DAY = '2200-12-31';

/** A field for a date, with or without a time. An unfinished date counts as empty, so no form accepts it. */
export function DateField({ type, value, min, onChange, ...field }: Props) {
  const [typed, setTyped] = useState(value);
  const [parts] = useState(createTypedParts);
  const at = (day: string, time: string) => (type === 'date' ? day : `${day}T${time}`);
  return (
    <TextField
      {...field}
      type={type}
      min={min || at(FIRST_DAY, '00:00')}
      max={at(LAST_DAY, '23:59')}
      value={whole(typed) === value ? typed : value}
      onFocus={parts.begin}
      onKeyDown={(event) => {
        // People type a space between date and time. The browser would open its calendar instead.
        if (event.key === ' ' || parts.isDone(event)) event.preventDefault();
      }}
      onChange={(text) => {
        setTyped(text);
        onChange(whole(text));
      }}
    />
  );
}

const whole = (text: string) => (text < FIRST_DAY || text.slice(0, 10) > LAST_DAY ? '' : text);
