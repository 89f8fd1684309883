/*
 * Renders a search input that holds no text itself: the caller keeps `value` and does the
 * filtering.
 */
import { Search } from 'lucide-react';

/**
 * The label isn't drawn as text; it shows only as the placeholder, unless another is given.
 */
type Props = { label: string; placeholder?: string; value: string; onChange: (text: string) => void };

/** Narrows the list below it while one types. */
export function FindField({ label, placeholder = label, value, onChange }: Props) {
  return (
    <div className="find-field">
      <Search aria-hidden="true" />
      <input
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
