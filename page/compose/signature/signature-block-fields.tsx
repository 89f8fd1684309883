/*
 * Renders the inputs for editing one signature block and reports each edit as a whole new block
 * through onChange. It keeps no state of its own, so typed text shows up only once the parent
 * passes the changed block back. The block's type picks the inputs: text with a style, a link's
 * text and address, or, for what remains, an image with its description.
 */
import { SIGNATURE_LENGTHS, type SignatureBlock } from '../../../shared/compose/signature.ts';
import { pasteWithAddresses } from '../editor/pasted-text.ts';

type Props = { block: SignatureBlock; onChange: (block: SignatureBlock) => void };

export function SignatureBlockFields({ block, onChange }: Props) {
  if (block.type === 'text') {
    return (
      <>
        <textarea
          aria-label="Текст подписи"
          placeholder="Текст подписи"
          rows={2}
          maxLength={SIGNATURE_LENGTHS.text}
          value={block.text}
          onChange={({ target }) => onChange({ ...block, text: target.value })}
          onPaste={pasteWithAddresses}
        />
        <select
          aria-label="Начертание"
          value={block.style}
          onChange={({ target }) => onChange({ ...block, style: target.value as typeof block.style })}
        >
          <option value="normal">Обычное</option>
          <option value="bold">Полужирное</option>
          <option value="italic">Курсив</option>
        </select>
      </>
    );
  }
  // Builds one labelled input; the change callback turns the typed text into a complete block.
  // Callers spread the block they have already narrowed by type, so editing a link's text keeps
  // its address.
  const line = (
    label: string,
    value: string,
    maxLength: number,
    change: (text: string) => SignatureBlock,
  ) => (
    <input
      aria-label={label}
      placeholder={label}
      maxLength={maxLength}
      value={value}
      onChange={({ target }) => onChange(change(target.value))}
    />
  );
  if (block.type === 'link') {
    return (
      <>
        {line('Текст ссылки', block.text, 240, (text) => ({ ...block, text }))}
        {line('Адрес ссылки', block.href, SIGNATURE_LENGTHS.text, (href) => ({ ...block, href }))}
      </>
    );
  }
  return (
    <>
      <img src={`data:${block.mimeType};base64,${block.content}`} alt="" />
      {line('Описание изображения', block.alt, SIGNATURE_LENGTHS.alt, (alt) => ({ ...block, alt }))}
    </>
  );
}
