type Person = { name: string; address: string };

const QUOTED = /"((?:[^"\\]|\\.)*)"/gs;
/** What is quoted, a comment, an address in brackets, what parts people, or other text. */
const TOKEN = /"(?:[^"\\]|\\.)*("?)|\(([^()]*)\)|<([^<>]*)>?|([,;:])|[^"(<,;:]+|\(/gs;

/**
 * The people of an address field, also as broken programs and deceivers write them: no address is ever lost. It stands in
 * brackets or by itself, and all the words before it are the name, with commas that should have been in quotes.
 */
export function readAddressList(field: string): Person[] {
  const people: Person[] = [];
  /** What stood between commas, without an address. */
  let earlier: string[] = [];
  let words = '';
  let comment = '';
  let group = '';
  let address: string | undefined;

  function endPerson() {
    words = words.trim();
    const last = words.slice(words.lastIndexOf(' ') + 1);
    if (address === undefined && /^[^"@]+@/.test(last)) {
      address = last;
      words = words.slice(0, -last.length).trim();
    }
    if (words) earlier.push(words.replaceAll(QUOTED, (_, text: string) => text.replaceAll(/\\(.)/gs, '$1')));
    words = '';
    if (address === undefined) return;
    people.push({ name: earlier.join(', ') || comment, address: address.trim() });
    earlier = [];
    comment = '';
    address = undefined;
  }

  for (const [token, quote, remark, bracketed, mark] of field.matchAll(TOKEN)) {
    // A quote that nobody closed would take the address with it.
    if (quote === '') return readAddressList(field.replaceAll(/["\\]/g, ' '));
    if (bracketed !== undefined) {
      // Of two addresses the last one counts, and the other is to be seen.
      if (address !== undefined) words += `<${address}>`;
      address = bracketed;
    } else if (mark === ':' && address === undefined) {
      group = words.trim();
      words = '';
    } else if (mark) endPerson();
    else if (remark !== undefined) comment ||= remark;
    else if (token !== '(') words += token;
  }
  endPerson();
  const name = earlier.join(', ') || (people.length === 0 ? group : '');
  return name ? [...people, { name, address: '' }] : people;
}
