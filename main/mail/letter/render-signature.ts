/*
 * Turns a stored signature into matching plain text, HTML and inline images for a letter. The
 * signature is normalized first, then its blocks are rendered in order, each adding to the text
 * lines and the HTML. An image also becomes an attachment, and its tag refers to that attachment
 * by content ID.
 */
import { normalizeMessageSignature, type SignatureBlock } from '../../../shared/compose/signature.ts';
import { escapeHtml, escapeHtmlLines } from '../../../shared/html.ts';

type SignatureAttachment = {
  cid: string;
  content: Buffer;
  contentType: string;
  filename: string;
  contentDisposition: 'inline';
};
export type RenderedSignature = { text: string; html: string; attachments: SignatureAttachment[] };

/** The signature for the message with this Message-ID. */
export function renderMessageSignature(signature: unknown, messageId: string): RenderedSignature {
  const lines: string[] = [];
  let html = '';
  const attachments: SignatureAttachment[] = [];
  for (const block of normalizeMessageSignature(signature)?.blocks ?? []) {
    // The image has to be attached before its block is rendered, because the next line takes the
    // content ID from the last attachment. Images are numbered apart from other blocks: text,
    // image, image gives "signature-1" and "signature-2".
    if (block.type === 'image') attachments.push(inlineImage(block, attachments.length + 1, messageId));
    const rendered = renderBlock(block, attachments.at(-1)?.cid ?? '');
    // An image without alternative text adds no empty line here but still appears in the HTML.
    if (rendered.text) lines.push(rendered.text);
    if (rendered.html) html += `<div>${rendered.html}</div>`;
  }
  return { text: lines.join('\n'), html, attachments };
}

type ImageBlock = Extract<SignatureBlock, { type: 'image' }>;

function inlineImage(
  { mimeType, content }: ImageBlock,
  number: number,
  messageId: string,
): SignatureAttachment {
  // The slice below drops the angle brackets of the Message-ID, so "<a@b>" gives the content ID
  // "signature-1.a@b". An ID passed without brackets would lose two of its own characters.
  const name = `signature-${number}`;
  return {
    cid: `${name}.${messageId.slice(1, -1)}`,
    content: Buffer.from(content, 'base64'),
    contentType: mimeType,
    filename: `${name}.${mimeType === 'image/png' ? 'png' : 'jpg'}`,
    contentDisposition: 'inline',
  };
}

function renderBlock(block: SignatureBlock, contentId: string): { text: string; html: string } {
  if (block.type === 'image') {
    const alt = escapeHtml(block.alt);
    const html = `<img src="cid:${escapeHtml(contentId)}" alt="${alt}" width="240" style="max-width:100%;height:auto;">`;
    return { text: block.alt, html };
  }
  if (block.type === 'link') {
    const label = block.text || block.href;
    const html = `<a href="${escapeHtml(block.href)}">${escapeHtml(label)}</a>`;
    // A link whose label is its address is written once, any other as "label (address)", since
    // plain text can't hide the target.
    return { text: label === block.href ? label : `${label} (${block.href})`, html };
  }
  const html = escapeHtmlLines(block.text);
  // The empty tag of the normal style leaves the HTML unwrapped.
  const tag = { normal: '', bold: 'strong', italic: 'em' }[block.style];
  return { text: block.text, html: tag && html ? `<${tag}>${html}</${tag}>` : html };
}
