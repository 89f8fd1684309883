/*
 * A bookmark button opens a small form, and submitting it runs the passed onSave while the panel
 * stays open and read-only. The outer component owns whether the panel is open and whether a save
 * runs; the form owns the typed name and the error text. A submit goes from the form to save,
 * which closes the panel on success and lets a rejection pass back to the form, where it becomes
 * the message. The form is mounted only while the panel is open, so each opening starts from the
 * suggested name without an old error.
 */
import { Bookmark } from 'lucide-react';
import { type FormEvent, type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { whenFrameIsEntered } from '../kit/hands/entered-frame.ts';
import { isFocusLost } from '../kit/hands/kept-focus.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { SAVED_SEARCH_NAME_MAX } from '../model/search-criteria.ts';
import './search.css';

type Props = {
  suggestedName: string;
  /** Rejects with the text to show. */
  onSave: (name: string) => Promise<void>;
  disabled: boolean;
};

/** Saves the current search under a name that a small panel asks for. */
export function SaveSearchControl({ suggestedName, onSave, disabled }: Props) {
  const [isOpen, setOpen] = useState(false);
  const [isSaving, setSaving] = useState(false);
  const control = useRef<HTMLDivElement>(null);
  const trigger = useRef<HTMLButtonElement>(null);
  const panelId = useId();

  // Closing from outside leaves the focus where the user put it, unlike close(). During a save
  // nothing is listened for, so the panel stays and can show an error. Aborting the one signal
  // removes both document listeners.
  useEffect(() => {
    if (!isOpen || isSaving) return;
    const closeOutside = (event: Event) => {
      // The trigger lies inside control, so pressing it doesn't close the panel here only for its
      // click to open it again.
      if (event.target instanceof Node && !control.current?.contains(event.target)) setOpen(false);
    };
    const watching = new AbortController();
    const { signal } = watching;
    document.addEventListener('pointerdown', closeOutside, { signal });
    document.addEventListener('focusin', closeOutside, { signal });
    whenFrameIsEntered(() => setOpen(false), signal);
    return () => watching.abort();
  }, [isOpen, isSaving]);

  function close() {
    // Saving may take a while. If the user has moved the focus elsewhere, it stays there.
    if (isFocusLost() || control.current?.contains(document.activeElement)) trigger.current?.focus();
    setOpen(false);
  }

  /** Escape closes only this panel, not the search around it. */
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape' || !isOpen) return;
    event.preventDefault();
    event.stopPropagation();
    // Escape is swallowed during a save as well, but then it closes nothing.
    if (!isSaving) close();
  }

  // There is no catch: a rejection skips close() and reaches the form's submit, while finally ends
  // the busy state in either case.
  async function save(name: string) {
    setSaving(true);
    try {
      await onSave(name);
      close();
    } finally {
      setSaving(false);
    }
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are pressed in what it holds
    <div ref={control} className="save-search" onKeyDown={onKeyDown}>
      <IconButton
        ref={trigger}
        label="Сохранить поиск"
        className="small"
        aria-expanded={isOpen}
        aria-controls={panelId}
        disabled={disabled}
        busy={isSaving}
        onClick={() => (isOpen ? close() : setOpen(true))}
      >
        <Bookmark />
      </IconButton>
      {isOpen && (
        <SavePanel
          id={panelId}
          suggestedName={suggestedName.trim().slice(0, SAVED_SEARCH_NAME_MAX)}
          disabled={disabled}
          isSaving={isSaving}
          onSave={save}
          onCancel={close}
        />
      )}
    </div>
  );
}

type PanelProps = {
  id: string;
  suggestedName: string;
  disabled: boolean;
  isSaving: boolean;
  onSave: (name: string) => Promise<void>;
  onCancel: () => void;
};

function SavePanel({ id, suggestedName, disabled, isSaving, onSave, onCancel }: PanelProps) {
  // Only the first value counts: a later change of suggestedName doesn't overwrite what the user
  // types.
  const [name, setName] = useState(suggestedName);
  const [failure, setFailure] = useState('');
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => field.current?.select(), []);

  async function submit(event: FormEvent) {
    event.preventDefault();
    // A name with spaces around it is sent without them. A name of spaces alone satisfies the
    // required attribute, but it stops here.
    const wanted = name.trim();
    if (!wanted || isSaving || disabled) return;
    setFailure('');
    try {
      await onSave(wanted);
    } catch (error) {
      setFailure(errorMessage(error));
      // The refused name is still in the state, so the user can correct it at once.
      field.current?.focus();
    }
  }

  return (
    <form id={id} className="save-search-panel" aria-label="Сохранить поиск" onSubmit={submit}>
      <label className="field">
        Название поиска
        <input
          ref={field}
          value={name}
          required
          maxLength={SAVED_SEARCH_NAME_MAX}
          readOnly={isSaving}
          onChange={(event) => setName(event.target.value)}
        />
      </label>
      {failure && <InlineError>{failure}</InlineError>}
      <FormButtons busy={isSaving} disabled={disabled || !name.trim()} onCancel={onCancel}>
        {isSaving ? 'Сохраняем…' : 'Сохранить'}
      </FormButtons>
    </form>
  );
}
