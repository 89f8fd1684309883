import type { ReactNode } from 'react';

type Props<Value> = {
  label: string;
  choices: readonly { value: Value; label: ReactNode }[];
  value: Value;
  disabled: boolean;
  onChange: (value: Value) => void;
};

export function ChoiceGroup<Value extends string | boolean>(props: Props<Value>) {
  const { label, choices, value, disabled, onChange } = props;
  return (
    <fieldset className="choice-group" aria-label={label} disabled={disabled}>
      {choices.map((choice) => (
        <button
          key={String(choice.value)}
          type="button"
          aria-pressed={choice.value === value}
          onClick={() => onChange(choice.value)}
        >
          {choice.label}
        </button>
      ))}
    </fieldset>
  );
}
