import { type KeyboardEvent, type Ref, useId, useLayoutEffect, useRef, useState } from 'react';
import { wrongRecipient } from '../../shared/compose/recipients.ts';
import { isUnfinishedAddress, recipientSuggestions } from './recipient-suggestions.ts';

type Props = {
  label: string;
  value: string;
  onChange: (value: string) => void;
  /** Addresses that the account has written to, newest first. */
  suggestions: readonly string[] | undefined;
  disabled: boolean;
  required?: boolean;
  placeholder: string;
  ref?: Ref<HTMLTextAreaElement>;
};

/** A field for addresses that offers those known already. Typing goes on freely under the offer. */
export function RecipientInput({ label, value, onChange, suggestions = [], ...field }: Props) {
  const id = useId();
  const [isOpen, setOpen] = useState(false);
  const [picked, setPicked] = useState<number>();
  const offered = isOpen && !field.disabled ? recipientSuggestions(value, suggestions) : [];
  const box = useRef<HTMLDivElement>(null);
  const { address: wrong = '', problem = '' } = wrongRecipient(value) ?? {};
  // Sending stops at the field, as it does at one that must not be empty.
  useLayoutEffect(() => {
    box.current?.querySelector('textarea')?.setCustomValidity(problem);
  }, [problem]);
  const active = picked ?? (isUnfinishedAddress(value) ? 0 : -1);

  function show(open: boolean): void {
    setOpen(open);
    setPicked(undefined);
  }

  function pick(completed: string): void {
    onChange(completed);
    show(false);
  }

  function handleKey(event: KeyboardEvent): void {
    const { key, shiftKey } = event;
    if (event.nativeEvent.isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    const choice = offered[active];
    if (offered.length === 0) {
      if (step) show(true);
      return;
    }
    if (step) setPicked((Math.max(active, step < 0 ? 0 : -1) + step + offered.length) % offered.length);
    else if (key === 'Enter' && choice) pick(choice.value);
    else if (key === 'Escape') show(false);
    else {
      // Tab goes on to the next field with the address completed.
      if (key === 'Tab' && !shiftKey && choice) pick(choice.value);
      return;
    }
    event.preventDefault();
  }

  return (
    <div ref={box} className="recipient-input">
      <textarea
        {...field}
        rows={1}
        role="combobox"
        aria-label={label}
        aria-autocomplete="list"
        aria-expanded={offered.length > 0}
        aria-controls={id}
        aria-activedescendant={offered[active] && `${id}-${active}`}
        autoComplete="off"
        spellCheck={false}
        value={value}
        onChange={(event) => {
          // A column of addresses from a table becomes a list.
          onChange(event.target.value.replaceAll(/\s*[\r\n]+\s*/g, ', '));
          show(true);
        }}
        onKeyDown={handleKey}
        onClick={() => show(true)}
        onBlur={() => show(false)}
        onInvalid={({ currentTarget }) => {
          const start = value.indexOf(wrong);
          currentTarget.setSelectionRange(start, start + wrong.length);
        }}
      />
      {offered.length > 0 && (
        <div id={id} className="recipient-suggestions" role="listbox" aria-label="Известные адреса">
          {offered.map(({ address, value: completed }, index) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the field keeps the focus and handles the keys
            <div
              key={address}
              id={`${id}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={index === active}
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => pick(completed)}
            >
              {address}
            </div>
          ))}
        </div>
      )}
    </div>
  );
}
