import { ChevronDown, ChevronRight, Settings2 } from 'lucide-react';
import { useState } from 'react';
import type {
  MessageSignature,
  SignatureBlock,
  SignatureSettings,
} from '../../../shared/compose/signature.ts';
import { IconButton } from '../../kit/icon-button.tsx';
import { InlineError } from '../../kit/inline-error.tsx';

export const SIGNATURE_CHOICE_DEFAULT = 'auto';
export const SIGNATURE_CHOICE_NONE = 'none';

/** What a list of signatures holds for a choice, and the way back. */
export const signatureChoiceValue = (choice: string | null | undefined) =>
  choice === undefined ? SIGNATURE_CHOICE_DEFAULT : (choice ?? SIGNATURE_CHOICE_NONE);
export function signatureChoice(value: string): string | null | undefined {
  if (value === SIGNATURE_CHOICE_DEFAULT) return undefined;
  return value === SIGNATURE_CHOICE_NONE ? null : value;
}

type Props = {
  signature: MessageSignature | undefined;
  settings: SignatureSettings | undefined;
  /** Why the settings could not be loaded. */
  error: string;
  disabled: boolean;
  onRetry: () => void;
  /** Nothing for the account's default, null for no signature. */
  onChange: (choice: string | null | undefined) => void;
  onSettings: () => void;
};

/** Chooses the signature of the letter and shows it as it will be sent. */
export function ComposeSignature(props: Props) {
  const { signature, settings, error, disabled, onRetry, onChange, onSettings } = props;
  const [isExpanded, setExpanded] = useState(true);
  const choice = signature?.choice;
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

  const blocks = signature?.blocks ?? [];
  const isForeign = typeof choice === 'string' && !settings.templates.some(({ id }) => id === choice);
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
        <select
          aria-label="Подпись письма"
          value={signatureChoiceValue(choice)}
          disabled={disabled}
          onChange={({ target }) => onChange(signatureChoice(target.value))}
        >
          <option value={SIGNATURE_CHOICE_DEFAULT}>По умолчанию</option>
          <option value={SIGNATURE_CHOICE_NONE}>Без подписи</option>
          {settings.templates.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
          {isForeign && <option value={choice}>Подпись из черновика</option>}
        </select>
        <IconButton label="Настроить подписи" className="small" disabled={disabled} onClick={onSettings}>
          <Settings2 />
        </IconButton>
      </div>
      {isExpanded && blocks.length > 0 && <SignaturePreview blocks={blocks} />}
    </section>
  );
}

/** The signature as it will look, with links that lead nowhere. */
export function SignaturePreview({ blocks }: { blocks: readonly SignatureBlock[] }) {
  return (
    <div className="signature-preview">
      {blocks.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the blocks of a signature have nothing but their place
        <div key={index}>
          <SignatureLine block={block} />
        </div>
      ))}
    </div>
  );
}

function SignatureLine({ block }: { block: SignatureBlock }) {
  if (block.type === 'image') {
    return <img src={`data:${block.mimeType};base64,${block.content}`} alt={block.alt} />;
  }
  if (block.type === 'link') {
    const { text, href } = block;
    return (
      <>
        <span className="signature-link">{text || href}</span>
        {text && text !== href && <small> {href}</small>}
      </>
    );
  }
  if (block.style === 'bold') return <b>{block.text}</b>;
  return block.style === 'italic' ? <i>{block.text}</i> : block.text;
}
