/** Far more values than any real answer about mail or calendars has. Parsing this many takes a third of a second. */
const MOST_VALUES = 500_000;
const COMMA = 0x2c;
const LIST = 0x5b;
const RECORD = 0x7b;
const QUOTE = 0x22;
const BACKSLASH = 0x5c;

/**
 * Whether a JSON answer holds too many values. Millions of empty ones fit within the size limit, but parsing them
 * would block the program.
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
