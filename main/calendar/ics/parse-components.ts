import ICAL from 'ical.js';

export type JsonProperty = [
  name: string,
  parameters: Record<string, unknown>,
  type: string,
  ...values: unknown[],
];
export type JsonComponent = [name: string, properties: JsonProperty[], components: JsonComponent[]];

const EVENT = /^BEGIN:VEVENT[ \t]*\r?\n[\s\S]*?^END:VEVENT[ \t]*(?:\r?\n|$)/gim;
const WITH_DATES = /^(?:DTSTART|DTEND|DURATION|RRULE|RDATE|EXDATE|RECURRENCE-ID)[;:].*$/gim;

/** One event that the reader can't make out must not cost the others. */
export function parseComponents(given: string): { components: JsonComponent[]; unreadable: number } {
  const text = inCapitals(given);
  try {
    return { components: parse(text), unreadable: 0 };
  } catch {
    let unreadable = 0;
    const readable = text.replace(EVENT, (event) => {
      const sound = [event, withWholeTexts(event)].find(isReadable);
      if (sound === undefined) unreadable += 1;
      return sound ?? '';
    });
    return { components: parse(readable), unreadable };
  }
}

/** Letter case means nothing in a date or a rule, but the parser takes "z" and "daily" for something else. */
function inCapitals(text: string): string {
  const unfolded = text.replace(/\r?\n[ \t]/g, '');
  return unfolded.replace(WITH_DATES, (line) => {
    const value = line.lastIndexOf(':') + 1;
    return line.slice(0, value) + line.slice(value).toUpperCase();
  });
}

/** Some programs write a text over several lines as it is. */
function withWholeTexts(event: string): string {
  const lines: string[] = [];
  for (const line of event.split(/[\r\n]+/)) {
    const isProperty = line === '' || /^[a-z][\w-]*[;:]/i.test(line);
    lines.push(isProperty ? line : `${lines.pop()}\\n${line}`);
  }
  return lines.join('\n');
}

function isReadable(event: string): boolean {
  try {
    parse(event);
    return true;
  } catch {
    return false;
  }
}

function parse(text: string): JsonComponent[] {
  const parsed = ICAL.parse(text) as JsonComponent | JsonComponent[];
  return typeof parsed[0] === 'string' ? [parsed as JsonComponent] : (parsed as JsonComponent[]);
}
