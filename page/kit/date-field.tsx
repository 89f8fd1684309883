import { type ComponentProps, useState } from 'react';
import { TextField } from './text-field.tsx';
import { createTypedParts } from './typed-parts.ts';

type Props = Omit<ComponentProps<typeof TextField>, 'type' | 'max'> & {
  type: 'date' | 'datetime-local';
  value: string;
};

/** Any earlier year is one being typed: the browser's field holds 2, 20 and 202 before 2026. */
const FIRST_DAY = '1900-01-01';
/** Without a last day the year takes six digits, and swallows the time that is typed after it. */
const LAST_DAY = '2200-12-31';

/** A day, or a day with a time. What is only half typed is none: it answers an empty text, and no form takes it. */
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
        // Between a date and its time people type a blank. The browser would open its calendar and lose the time.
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
