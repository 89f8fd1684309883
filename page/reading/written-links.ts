import type { MailDocumentNode } from '../../shared/mail/document.ts';

/** Turns a text into nodes, with links for its web addresses. */
export function withLinks(text: string): MailDocumentNode[] {
  const nodes: MailDocumentNode[] = [];
  let position = 0;
  // Marks of the reading direction would show an address backwards.
  for (const found of text.matchAll(/\bhttps?:\/\/[^\s<>"«»“”\p{Bidi_Control}]+/giu)) {
    const address = withoutSentenceEnd(found[0]);
    nodes.push(text.slice(position, found.index), { link: address, children: [address] });
    position = found.index + address.length;
  }
  return [...nodes, text.slice(position)];
}

/** A full stop after an address belongs to the sentence, and so does a bracket that the address doesn't open. */
function withoutSentenceEnd(address: string): string {
  const marks = address.includes('(') ? ".,;:!?'*" : ".,;:!?'*)]";
  let end = address.length;
  while (marks.includes(address.charAt(end - 1))) end -= 1;
  return address.slice(0, end);
}

/** Adds links to a formatted letter for addresses that its author only typed. */
export function withTypedLinks(nodes: readonly MailDocumentNode[]): MailDocumentNode[] {
  return nodes.flatMap((node) => {
    if (typeof node === 'string') return withLinks(node).map(inColorOfText);
    return 'tag' in node ? { ...node, children: withTypedLinks(node.children) } : node;
  });
}

/** In a letter with its own colours, the program's link colour might be unreadable, so the text's is used. */
const inColorOfText = (node: MailDocumentNode): MailDocumentNode =>
  typeof node === 'string' ? node : { ...node, attributes: { style: 'color: inherit' } };
