import type { ComponentProps, ReactNode } from 'react';

type Props = Omit<ComponentProps<'input'>, 'onChange'> & {
  label: string;
  /** Shown below the field. */
  hint?: ReactNode;
  onChange: (text: string) => void;
};

/** A labelled text field. The browser offers no completion unless `autoComplete` is set. */
export function TextField({ label, hint, onChange, ...input }: Props) {
  return (
    <label className="field">
      {label}
      <input autoComplete="off" {...input} onChange={({ target }) => onChange(target.value)} />
      {hint && <small>{hint}</small>}
    </label>
  );
}
