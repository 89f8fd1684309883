import { type KeyboardEvent, type Ref, useId, useRef, useState } from 'react';
import { whenReleased } from '../kit/hands/steady-while-pressed.ts';
import {
  afterPicked,
  hasBegun,
  inOneLine,
  recipientSuggestions,
  withoutNames,
} from './recipient-suggestions.ts';

type Props = {
  label: string;
  /** The name of the field in its form. */
  name: string;
  value: string;
  onChange: (value: string) => void;
  /** Addresses that the account has written to, newest first. */
  suggestions: readonly string[] | undefined;
  disabled: boolean;
  required?: boolean;
  placeholder: string;
  ref?: Ref<HTMLTextAreaElement>;
};

/** A second Enter within this time belongs to the suggestion and must not send the letter. */
const AGAIN_MS = 500;

/** A field for addresses that suggests known ones. Typing can go on while the suggestions are open. */
export function RecipientInput({ label, value, onChange, suggestions = [], ...field }: Props) {
  const id = useId();
  const [isOpen, setOpen] = useState(false);
  /** The index of the suggestion chosen with the arrows; -1 for none, because no suggestion is taken automatically. */
  const [active, setActive] = useState(-1);
  /** The field's whole text after the last suggestion was taken. */
  const picked = useRef<string>(undefined);
  const pickedAt = useRef(Number.NEGATIVE_INFINITY);
  const offered = isOpen && !field.disabled ? recipientSuggestions(value, suggestions) : [];

  function show(open: boolean, first = -1): void {
    setOpen(open);
    setActive(first);
  }

  function pick(completed: string): void {
    picked.current = completed;
    onChange(completed);
    show(false);
  }

  function handleKey(event: KeyboardEvent): void {
    const { key, shiftKey } = event;
    if (event.nativeEvent.isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    const choice = offered[active];
    if (key === 'Enter' && event.timeStamp - pickedAt.current < AGAIN_MS) {
      event.preventDefault();
      return;
    }
    if (offered.length === 0) {
      if (step && recipientSuggestions(value, suggestions).length > 0) show(true, 0);
      return;
    }
    if (step) setActive((Math.max(active, step < 0 ? 0 : -1) + step + offered.length) % offered.length);
    else if (key === 'Enter' && choice) {
      pickedAt.current = event.timeStamp;
      pick(choice.value);
    } else if (key === 'Escape') show(false);
    else {
      // Tab completes the address and moves on to the next field.
      if (key === 'Tab' && !shiftKey && choice) pick(choice.value);
      return;
    }
    event.preventDefault();
  }

  return (
    <div className="recipient-input">
      <textarea
        {...field}
        rows={1}
        aria-label={label}
        aria-autocomplete="list"
        aria-haspopup="listbox"
        aria-controls={offered.length > 0 ? id : undefined}
        aria-activedescendant={offered[active] && `${id}-${active}`}
        autoComplete="off"
        spellCheck={false}
        value={value}
        onChange={(event) => {
          const field = event.target;
          const list = inOneLine(field.value);
          const { inputType } = event.nativeEvent as InputEvent;
          const typed = /^insertFrom/.test(inputType) ? withoutNames(list) : list;
          const changed = picked.current === value.trimEnd() ? afterPicked(picked.current, typed) : typed;
          if (changed !== field.value) replaceBeforeCaret(field, changed);
          onChange(changed);
          // After a finished address there are no suggestions until the next one is begun.
          show(hasBegun(changed));
        }}
        onKeyDown={handleKey}
        // Closing the list moves the fields below it, so it stays open until the mouse button is released.
        onBlur={() => whenReleased(() => show(false))}
      />
      {offered.length > 0 && (
        <div id={id} className="recipient-suggestions" role="listbox" aria-label="Известные адреса">
          {offered.map(({ address, value: completed }, index) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the field keeps the focus and handles the keys
            <div
              key={address}
              ref={index === active ? scrollIntoSight : undefined}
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

/** Replaces the text but keeps the caret's distance from the end; the browser would put it behind all addresses. */
function replaceBeforeCaret(field: HTMLTextAreaElement, value: string): void {
  const after = field.value.length - field.selectionEnd;
  field.value = value;
  field.setSelectionRange(value.length - after, value.length - after);
}

const scrollIntoSight = (option: HTMLElement | null) => option?.scrollIntoView({ block: 'nearest' });
