import { type MimeNode, Splitter, type SplitterChunk, type SplitterOptions } from '@zone-eu/mailsplit';

type OnLine = (error?: Error | null, chunk?: SplitterChunk | false, isFlushed?: boolean) => void;
/**
 * Members missing in the library's types: it creates a node for each part before reading the header, and continues
 * line by line.
 */
type Inner = {
  node: MimeNode;
  state: number;
  newNode(parent?: MimeNode | false): void;
  takePendingLine(): Buffer | false;
  processLine(line: Buffer | false, isLast: boolean, onLine: OnLine): void;
};
const PartSplitter = Splitter as unknown as new (options: SplitterOptions) => Splitter & Inner;

const IN_HEADER = 1;
/**
 * Enough for over a thousand recipients. The library's time for a field grows with the square of its length and would
 * block the process.
 */
const MAX_FIELD_BYTES = 128 * 1024;
const NOTHING = Buffer.alloc(0);
const LINE_END = Buffer.from('\r\n');
/** A field or its continuation. */
const HEADER_LINE = /^(?:[!-9;-~]+[ \t]*:|[ \t]|\r?\n)/;

/** Splits letters leniently, because many programs omit required lines or add wrong ones. */
export class LetterSplitter extends PartSplitter {
  #isAfterBlanks = false;
  /** The remaining length for the current field. */
  #fieldRoom = 0;

  /** The parts of a digest are letters unless they declare another type. */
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

  /** The empty line after a header may contain spaces. Without this, the whole text would be read as header. */
  override processLine(added: Buffer | false, isLast: boolean, onLine: OnLine): void {
    if (this.state !== IN_HEADER) {
      super.processLine(added, isLast, onLine);
      return;
    }
    const line = Buffer.concat([this.takePendingLine() || NOTHING, added || NOTHING]);
    const start = line.toString('latin1', 0, 200);
    const isText = this.#isAfterBlanks && start !== '' && !HEADER_LINE.test(start);
    this.#isAfterBlanks = /^[ \t]+\r?\n$/.test(start);
    if (!isText) {
      super.processLine(this.#withinField(line, /^[ \t]/.test(start)), isLast, onLine);
      return;
    }
    super.processLine(LINE_END, false, (error, part) => {
      if (error || !part) return onLine(error, part);
      this.push(part);
      super.processLine(line, isLast, (error, chunk) => onLine(error, chunk, true));
    });
  }

  #withinField(line: Buffer, isMore: boolean): Buffer {
    if (!isMore) this.#fieldRoom = MAX_FIELD_BYTES;
    const kept = line.subarray(0, this.#fieldRoom);
    this.#fieldRoom -= kept.length;
    return kept.length === line.length || kept.length === 0 ? kept : Buffer.concat([kept, LINE_END]);
  }
}
