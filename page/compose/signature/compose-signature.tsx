/*
 * Draws the signature bar of a letter, with a picker, a button for the settings and a preview that
 * folds away. Until the settings are there, it shows a loading line or the failure with its ways
 * out instead. It changes nothing itself: choices go up through `onChange` and come back as a new
 * `signature`.
 */
import { ChevronDown, ChevronRight, Settings2 } from 'lucide-react';
import { useState } from 'react';
import type { MessageSignature, SignatureSettings } from '../../../shared/compose/signature.ts';
import { IconButton } from '../../kit/controls/icon-button.tsx';
import { InlineError } from '../../kit/controls/inline-error.tsx';
import { SignaturePreview } from './signature-preview.tsx';
import { SignatureSelect } from './signature-select.tsx';

type Props = {
  signature: MessageSignature | undefined;
  /**
   * Undefined both during loading and after a failure; an empty `error` tells the first from the
   * second.
   */
  settings: SignatureSettings | undefined;
  /** The reason why the settings could not be loaded. */
  error: string;
  disabled: boolean;
  onRetry: () => void;
  /** Undefined stands for the account's default, null for no signature. */
  onChange: (choice: string | null | undefined) => void;
  onSettings: () => void;
};

/** Chooses the letter's signature and shows a preview. */
export function ComposeSignature(props: Props) {
  const { signature, settings, error, disabled, onRetry, onChange, onSettings } = props;
  const [isExpanded, setExpanded] = useState(true);
  // Also undefined if the letter has no signature object yet, so the picker then shows the
  // default.
  const choice = signature?.choice;
  // The picker needs the templates, so nothing below can be drawn without settings. Going on
  // without a signature is offered unless that is already the choice, for null is the one choice
  // that needs no templates.
  if (!settings) {
    if (!error) return <p role="status">Загружаем подписи…</p>;
    return (
      <div className="signature-failure">
        <InlineError>{error}</InlineError>
        <button type="button" className="button" onClick={onRetry}>
          Повторить загрузку подписей
        </button>
        {choice !== null && (
          <button type="button" className="button" onClick={() => onChange(null)}>
            Продолжить без подписи
          </button>
        )}
      </div>
    );
  }

  // With no blocks, as for a letter without a signature, both the fold button and the preview are
  // left out. `isExpanded` keeps its value meanwhile.
  const blocks = signature?.blocks ?? [];
  return (
    <section className="compose-signature" aria-label="Подпись письма">
      <div className="signature-bar">
        {blocks.length > 0 && (
          <IconButton
            label={isExpanded ? 'Свернуть подпись' : 'Развернуть подпись'}
            className="small"
            pressed={isExpanded}
            onClick={() => setExpanded(!isExpanded)}
          >
            {isExpanded ? <ChevronDown /> : <ChevronRight />}
          </IconButton>
        )}
        <span className="note">Подпись</span>
        <SignatureSelect
          label="Подпись письма"
          choice={choice}
          defaultLabel="По умолчанию"
          templates={settings.templates}
          disabled={disabled}
          onChange={onChange}
        />
        <IconButton label="Настроить подписи" className="small" disabled={disabled} onClick={onSettings}>
          <Settings2 />
        </IconButton>
      </div>
      {isExpanded && blocks.length > 0 && <SignaturePreview blocks={blocks} />}
    </section>
  );
}
