import type { SignatureBlock } from '../../../shared/compose/signature.ts';

/** Shows the signature as it will look; its links can't be opened. */
export function SignaturePreview({ blocks }: { blocks: readonly SignatureBlock[] }) {
  return (
    <div className="signature-preview">
      {blocks.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: blocks of a signature have no id, only a position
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
