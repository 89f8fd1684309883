/** Far more than anybody's mail or calendar needs in one answer. So many are read in a third of a second. */
const MOST_VALUES = 500_000;
const COMMA = 0x2c;
const LIST = 0x5b;
const RECORD = 0x7b;
const QUOTE = 0x22;
const BACKSLASH = 0x5c;

/**
 * Whether an answer within the limit of its size still holds more values than it may: millions of empty ones stop the whole
 * program for as long as they are read. One long text, such as a letter, costs nothing.
 */
export function hasTooManyValues(json: Buffer): boolean {
  let values = 0;
  for (let at = 0; at < json.length; at += 1) {
    const byte = json[at];
    if (byte === QUOTE) at = endOfText(json, at);
    else if (byte === COMMA || byte === LIST || byte === RECORD) values += 1;
    if (values > MOST_VALUES) return true;
  }
  return false;
}

function endOfText(json: Buffer, start: number): number {
  for (let end = json.indexOf(QUOTE, start + 1); end !== -1; end = json.indexOf(QUOTE, end + 1)) {
    let before = end;
    while (json[before - 1] === BACKSLASH) before -= 1;
    if ((end - before) % 2 === 0) return end;
  }
  return json.length;
}
