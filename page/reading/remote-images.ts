import type { MailDocumentNode } from '../../shared/mail/document.ts';

/** Whether a letter shows pictures from the network. */
export function documentHasRemoteImages(nodes: readonly MailDocumentNode[]): boolean {
  return nodes.some(
    (node) =>
      typeof node !== 'string' &&
      ('remoteImage' in node || ('children' in node && documentHasRemoteImages(node.children))),
  );
}
