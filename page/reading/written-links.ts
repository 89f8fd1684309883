import type { MailDocumentNode } from '../../shared/mail/document.ts';

/** A text whose web addresses can be followed. */
export function withLinks(text: string): MailDocumentNode[] {
  const nodes: MailDocumentNode[] = [];
  let position = 0;
  for (const found of text.matchAll(/\bhttps?:\/\/[^\s<>"«»“”]+/gi)) {
    const address = withoutSentenceEnd(found[0]);
    nodes.push(text.slice(position, found.index), { link: address, children: [address] });
    position = found.index + address.length;
  }
  return [...nodes, text.slice(position)];
}

/** A full stop behind an address belongs to the sentence, and so does a bracket that was not opened in it. */
function withoutSentenceEnd(address: string): string {
  const marks = address.includes('(') ? ".,;:!?'*" : ".,;:!?'*)]";
  let end = address.length;
  while (marks.includes(address.charAt(end - 1))) end -= 1;
  return address.slice(0, end);
}

/** A formatted letter in which the addresses that its writer only typed can be followed like its links. */
export function withTypedLinks(nodes: readonly MailDocumentNode[]): MailDocumentNode[] {
  return nodes.flatMap((node) => {
    if (typeof node === 'string') return withLinks(node).map(inColorOfText);
    return 'tag' in node ? { ...node, children: withTypedLinks(node.children) } : node;
  });
}

/** Where a letter has colours of its own, nobody knows whether ours can be read on them. */
const inColorOfText = (node: MailDocumentNode): MailDocumentNode =>
  typeof node === 'string' ? node : { ...node, attributes: { style: 'color: inherit' } };
