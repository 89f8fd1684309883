import { type MimeNode, Splitter, type SplitterOptions } from '@zone-eu/mailsplit';

/** What the library's types leave out: it makes a node for each part before it reads the header. */
type NodeMaker = { node: MimeNode; newNode(parent?: MimeNode | false): void };
const PartSplitter = Splitter as unknown as new (options: SplitterOptions) => Splitter & NodeMaker;

/** Knows that the parts of a digest are letters where they don't say what they are. */
export class LetterSplitter extends PartSplitter {
  override newNode(parent?: MimeNode | false): void {
    super.newNode(parent);
    if (parent === false || parent?.multipart !== 'digest') return;
    const { node } = this;
    const { parseHeaders } = node;
    node.parseHeaders = () => {
      parseHeaders.call(node);
      if (!node.headers || node.headers.hasHeader('content-type')) return;
      Object.assign(node, { contentType: 'message/rfc822', rfc822: true });
      node.disposition ||= 'inline';
    };
  }
}
