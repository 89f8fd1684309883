import { Search } from 'lucide-react';
import { focusField } from '../hands/focus.ts';

type Props = {
  label: string;
  placeholder?: string;
  value: string;
  onChange: (text: string) => void;
  /** Takes the focus when the list appears later than its dialog. */
  focusesFirst?: boolean;
};

/** Filters the list below it while the user types. */
export function FindField({ label, placeholder = label, value, onChange, focusesFirst }: Props) {
  return (
    <div className="find-field">
      <Search aria-hidden="true" />
      <input
        ref={focusesFirst ? focusField : undefined}
        type="text"
        aria-label={label}
        placeholder={placeholder}
        autoComplete="off"
        spellCheck={false}
        value={value}
        onChange={({ target }) => onChange(target.value)}
      />
    </div>
  );
}
