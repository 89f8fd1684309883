import type { ComponentProps, ReactNode } from 'react';

type Props = Omit<ComponentProps<'input'>, 'onChange'> & {
  label: string;
  /** Below the field. */
  hint?: ReactNode;
  onChange: (text: string) => void;
};

/** A line to fill in, with its name above it. The browser suggests nothing unless it is told what the field holds. */
export function TextField({ label, hint, onChange, ...input }: Props) {
  return (
    <label className="field">
      {label}
      <input autoComplete="off" {...input} onChange={({ target }) => onChange(target.value)} />
      {hint && <small>{hint}</small>}
    </label>
  );
}
