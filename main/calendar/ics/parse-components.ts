import ICAL from 'ical.js';
import { readable } from '../readable.ts';

export type JsonProperty = [
  name: string,
  parameters: Record<string, unknown>,
  type: string,
  ...values: unknown[],
];
export type CalendarComponent = {
  name: string;
  properties: JsonProperty[];
  components: CalendarComponent[];
};

const BEGIN_OR_END = /^(BEGIN|END):([\w-]+)/i;
const PROPERTY = /^([\w.-]+)[;:]/;
const SAYS_NOTHING = /^[^:]*:\s*$/;
const WITH_DATES = /^(?:DTSTART|DTEND|DURATION|RRULE|RDATE|EXDATE|RECURRENCE-ID)[;:]/i;
/** The nesting depth of each component. One without END ends where the next component of its depth begins. */
const DEPTHS: Readonly<Record<string, number>> = { vcalendar: 0, vevent: 1, vtimezone: 1 };
const OTHER_DEPTH = 2;

/** Parses a calendar file into a tree. An invalid line only gives its own property no value. */
export function parseComponents(text: string): CalendarComponent {
  const file = newComponent('');
  const open = [file];
  for (const line of wholeLines(text)) {
    const [, step, kind = ''] = BEGIN_OR_END.exec(line) ?? [];
    const name = kind.toLowerCase();
    if (step?.toUpperCase() === 'BEGIN') {
      open.length = Math.min(open.length, 1 + (DEPTHS[name] ?? OTHER_DEPTH));
      const component = newComponent(name);
      open.at(-1)?.components.push(component);
      open.push(component);
    } else if (step) {
      const begun = open.findLastIndex((component) => component.name === name);
      if (begun > 0) open.length = begun;
    } else if (!SAYS_NOTHING.test(line)) {
      open.at(-1)?.properties.push(readProperty(line));
    }
  }
  return file;
}

const newComponent = (name: string): CalendarComponent => ({ name, properties: [], components: [] });

/** Joins folded lines, and texts that some programs write over several lines. */
function wholeLines(text: string): string[] {
  const lines: string[] = [];
  for (const line of text.replace(/\r?\n[ \t]/g, '').split(/[\r\n]+/)) {
    if (PROPERTY.test(line)) lines.push(line);
    else if (line.trim() !== '') lines.push(`${lines.pop() ?? ''}\\n${line}`);
  }
  return lines;
}

function readProperty(line: string): JsonProperty {
  const value = line.lastIndexOf(':') + 1;
  // Dates and rules are case-insensitive, but the parser misreads "z" and "daily".
  const text = WITH_DATES.test(line) ? line.slice(0, value) + line.slice(value).toUpperCase() : line;
  const name = PROPERTY.exec(line)?.[1]?.toLowerCase() ?? '';
  return readable(() => ICAL.parse.property(text) as JsonProperty) ?? [name, {}, 'unknown', undefined];
}
