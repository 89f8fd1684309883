const UNSEEN = 'head, style, script, noscript, template, title, svg, [hidden]';
/** Marks of footnotes lead no farther than their page, and addresses would break up the lines of a program. */
const ADDRESSLESS = 'sup *, :has(sup), pre *';

export function parsePastedHtml(html: string): HTMLElement {
  // A document made this way runs and loads nothing.
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const element of body.querySelectorAll(UNSEEN)) element.remove();
  return body;
}

/** The words of a link with its address, unless they say it themselves. Any other element's stay as they are. */
export function withAddress(words: string, link: Element): string {
  const [address] = /^https?:\/\/\S+|(?<=^mailto:)[^?]+/i.exec(link.getAttribute('href') ?? '') ?? [];
  const end = words.trimEnd().length;
  if (!address || end === 0 || link.matches(ADDRESSLESS) || fullAddress(words) === fullAddress(address))
    return words;
  return `${words.slice(0, end)} <${address}>${words.slice(end)}`;
}

/** Equal for all ways to write one address. */
const fullAddress = (address: string) =>
  URL.parse(address.trim().replace(/^(https?:\/\/)?/i, 'https://'))?.href ?? address;

const INLINE = new Set(
  'A ABBR B BDI BDO BIG CITE CODE DEL DFN EM FONT I INS KBD LABEL MARK Q S SAMP SMALL SPAN STRIKE STRONG SUB SUP TIME TT U VAR'.split(
    ' ',
  ),
);

/** Some programs wrap a whole selection in a mark of their own, such as `<b>`. A link stays one, whatever is in it. */
export const isInline = (element: Element): boolean =>
  INLINE.has(element.tagName) &&
  (element.matches('a[href]') ||
    [...element.children].every((child) => child.nodeName === 'BR' || isInline(child)));

export function readText(nodes: Iterable<Node>): string {
  const read = (node: Node): string => {
    if (node instanceof Text) return node.data.replace(/[\s\u00a0]+/g, ' ');
    if (!(node instanceof Element)) return '';
    if (node.tagName === 'BR') return '\n';
    const text = withAddress([...node.childNodes].map(read).join(''), node);
    return isInline(node) ? text : `\n${text}\n`;
  };
  return Array.from(nodes, read)
    .join('')
    .replace(/ {2,}/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/**
 * The texts of a table, each in its row and column. One that several places share stands in the first of them. Nothing for a
 * table that only arranges a page.
 */
export function readCells(table: HTMLTableElement): string[][] | undefined {
  if (table.querySelector('table')) return undefined;
  const rows: (string | undefined)[][] = [...table.rows].map(() => []);
  for (const [top, { cells }] of [...table.rows].entries()) {
    for (const cell of cells) {
      const { rowSpan, colSpan } = cell;
      const taken = rows[top] ?? [];
      let left = 0;
      while (taken[left] !== undefined) left += 1;
      // A height of 0 reaches down to the end.
      for (const row of rows.slice(top, rowSpan === 0 ? undefined : top + rowSpan)) {
        for (let column = left; column < left + colSpan; column++) row[column] = '';
      }
      taken[left] = readText([cell]);
    }
  }
  const width = Math.max(0, ...rows.map((row) => row.length));
  const isLine = rows.length < 2 || width < 2;
  if (width === 0 || (isLine && table.querySelector('h1, h2, h3, ul, ol'))) return undefined;
  return rows.map((row) => Array.from({ length: width }, (_, column) => row[column] ?? ''));
}

/** The cells that a spreadsheet has copied: nothing but one table. */
export function copiedCells(page: HTMLElement): string[][] | undefined {
  const table = page.querySelector('table');
  return table && table.textContent.trim() === page.textContent.trim() ? readCells(table) : undefined;
}
