import { MAX_LETTER_TEXT } from '../access/mail-limits.ts';
import { type HtmlReader, readHtml } from './read-html.ts';

const names = (list: string) => new Set(list.split(' '));
const HIDDEN = names(
  'applet audio canvas embed head iframe math object script select style svg template textarea title video',
);
/** Separated from the surrounding text by an empty line. */
const PARAGRAPHS = names('blockquote dl h1 h2 h3 h4 h5 h6 ol p pre ul');
/** Start on a new line. */
const BLOCKS = names(
  'address article aside body caption center dd div dt fieldset figcaption figure footer form header hr html li ' +
    'main nav section table tbody tfoot thead tr',
);

/** Converts an HTML letter to the plain text that a reader would see. */
export async function htmlText(html: string): Promise<string> {
  const writer = new TextWriter();
  await readHtml(html, writer);
  return writer.result();
}

type OpenElement = { name: string; href?: string | undefined; linkStart?: number };

class TextWriter implements HtmlReader {
  finished = false;
  #lines: string[] = [];
  #line: string[] = [];
  #length = 0;
  /** The empty line to insert before the next text. */
  #gap: string | undefined;
  /** Whether a space is needed before the next text of this line. */
  #isSpaced = false;
  #open: OpenElement[] = [];
  #hidden = 0;
  #preformatted = 0;
  #quoted = 0;
  /** The next number of each open list; 0 for bullet lists. */
  #lists: number[] = [];

  open(name: string, { href, alt, start }: Record<string, string>): void {
    this.#open.push({ name, href, linkStart: this.#line.length });
    if (HIDDEN.has(name)) this.#hidden += 1;
    if (this.#hidden > 0) return;
    this.#breakAround(name);
    if (name === 'br') this.#endLine();
    else if (name === 'hr') this.#write('---');
    else if (name === 'img' && alt) this.text(alt);
    else if (name === 'td' || name === 'th') this.#isSpaced = true;
    else if (name === 'pre') this.#preformatted += 1;
    else if (name === 'blockquote') this.#quoted += 1;
    else if (name === 'ul') this.#lists.push(0);
    else if (name === 'ol') this.#lists.push(Number.parseInt(start ?? '', 10) || 1);
    else if (name === 'li') {
      this.#write(this.#marker());
      this.#isSpaced = true;
    }
  }

  close(name: string): void {
    const element = this.#open.pop();
    if (this.#hidden === 0) {
      if (name === 'a' && element) this.#addAddress(element);
      if (name === 'pre') this.#preformatted -= 1;
      if (name === 'blockquote') this.#quoted -= 1;
      if (name === 'ul' || name === 'ol') this.#lists.pop();
      this.#breakAround(name);
    }
    if (HIDDEN.has(name)) this.#hidden -= 1;
  }

  text(text: string): void {
    if (this.#hidden > 0) return;
    if (this.#preformatted > 0) {
      const [first = '', ...rest] = text.split('\n');
      this.#write(first);
      for (const line of rest) {
        this.#endLine();
        this.#write(line);
      }
      return;
    }
    const words = text.replace(/[ \t\r\n\f]+/g, ' ');
    if (words.startsWith(' ')) this.#isSpaced = true;
    if (words === '' || words === ' ') return;
    this.#write(words.replace(/^ | $/g, '').replaceAll('\u00a0', ' '));
    this.#isSpaced = words.endsWith(' ');
  }

  result(): string {
    this.#endLine(false);
    return this.#lines.join('\n').slice(0, MAX_LETTER_TEXT);
  }

  #write(text: string): void {
    if (text === '') return;
    if (this.#gap !== undefined && this.#lines.length > 0 && this.#lines.at(-1) !== this.#gap) {
      this.#lines.push(this.#gap);
      this.#length += this.#gap.length;
    }
    this.#gap = undefined;
    const before = this.#line.length === 0 ? this.#prefix() : this.#isSpaced ? ' ' : '';
    this.#isSpaced = false;
    this.#line.push(before, text);
    // Quote marks are counted too, because many short, deeply quoted lines would fill the memory with them.
    this.#length += before.length + text.length;
    if (this.#length > MAX_LETTER_TEXT) this.finished = true;
  }

  #endLine(keepsEmpty = true): void {
    if (this.#line.length > 0 || (keepsEmpty && this.#gap === undefined)) {
      this.#lines.push(this.#line.join('').trimEnd());
    }
    this.#line = [];
    this.#isSpaced = false;
  }

  #breakAround(name: string): void {
    if (!PARAGRAPHS.has(name) && !BLOCKS.has(name)) return;
    this.#endLine(false);
    // A nested list needs no empty line.
    if (!PARAGRAPHS.has(name) || this.#lists.length > 0) return;
    const gap = this.#prefix().trimEnd();
    if (this.#gap === undefined || gap.length < this.#gap.length) this.#gap = gap;
  }

  #prefix(): string {
    return '> '.repeat(this.#quoted);
  }

  #marker(): string {
    const number = this.#lists.pop() ?? 0;
    this.#lists.push(number && number + 1);
    return `${'  '.repeat(this.#lists.length - 1)}${number ? `${number}.` : '-'}`;
  }

  /** Appends the address of a link whose text differs from it. */
  #addAddress({ href = '', linkStart = 0 }: OpenElement): void {
    const label = this.#line.slice(linkStart).join('').trim();
    if (label && /^https?:/i.test(href) && label !== href) this.#write(` [${href}]`);
  }
}
