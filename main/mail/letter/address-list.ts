type Person = { name: string; address: string };

const QUOTED = /"((?:[^"\\]|\\.)*)"/gs;
/** Quoted text, a comment, an address in brackets, a separator or other text. */
const TOKEN = /"(?:[^"\\]|\\.)*("?)|\(([^()]*)\)|<([^<>]*)>?|([,;:])|[()]|[^"()<,;:]+/gs;

/**
 * Reads an address field, including fields written by broken or malicious programs, without losing an address.
 * Addresses stand in brackets or alone; all words around one are the name, even with unquoted commas. The reader of the
 * library that sends letters finds no address in `info@shop.ru <noreply@shop.ru>` or `"Anna <anna@home.ru>`.
 */
export function readAddressList(field: string): Person[] {
  const people: Person[] = [];
  let earlier: string[] = [];
  let words = '';
  let comment = '';
  let group = '';
  let address: string | undefined;

  function endPerson() {
    if (address === undefined) {
      const unquoted = words.replaceAll(QUOTED, ' ').split(/\s/);
      address = unquoted.findLast((word) => /^[^@]+@[^@]/.test(word));
      if (address !== undefined) words = words.replace(address, () => '');
    }
    const name = words.replaceAll(QUOTED, (_, text: string) => text.replaceAll(/\\(.)/gs, '$1')).trim();
    if (name) earlier.push(name);
    words = '';
    if (address === undefined) return;
    people.push({ name: earlier.join(', ') || comment, address: address.trim() });
    earlier = [];
    comment = '';
    address = undefined;
  }

  const hasGroups = field.includes(';');
  for (const [token, quote, remark, bracketed, mark] of field.matchAll(TOKEN)) {
    if (quote === '') return readAddressList(withoutQuotes(field));
    if (bracketed !== undefined) {
      // If there are two addresses, the last one counts, and the other becomes part of the visible name.
      if (address !== undefined) words += `<${address}>`;
      address = bracketed;
    } else if (mark === ':' && hasGroups && address === undefined && !words.includes('@')) {
      group = words.trim();
      words = '';
    } else if (mark && mark !== ':') endPerson();
    else if (remark !== undefined) comment ||= remark;
    else if (token !== '(' && token !== ')') words += token;
  }
  endPerson();
  if (people.length === 0 && field.includes('"')) return readAddressList(withoutQuotes(field));
  const name = earlier.join(', ') || (people.length === 0 ? group : '');
  return name ? [...people, { name, address: '' }] : people;
}

/** Misplaced quotes and backslashes would hide an address. */
const withoutQuotes = (field: string) => field.replaceAll(/["\\]/g, ' ');
