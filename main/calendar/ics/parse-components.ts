import ICAL from 'ical.js';

export type JsonProperty = [
  name: string,
  parameters: Record<string, unknown>,
  type: string,
  ...values: unknown[],
];
export type JsonComponent = [name: string, properties: JsonProperty[], components: JsonComponent[]];

const BEGIN_OR_END = /^(BEGIN|END):(VEVENT|VTIMEZONE)[ \t]*$/i;
const WITH_DATES = /^(?:DTSTART|DTEND|DURATION|RRULE|RDATE|EXDATE|RECURRENCE-ID)[;:].*$/gim;
const SAYS_NOTHING = /^(?:DTEND|DURATION|RRULE|RDATE|EXDATE)(?:;[^:\r\n]*)?:[ \t]*(?:\r?\n|$)/gim;

/** What the reader can't make out must not cost the events beside it. */
export function parseComponents(given: string): { components: JsonComponent[]; unreadable: number } {
  const text = inCapitals(given).replace(SAYS_NOTHING, '');
  try {
    return { components: parse(text), unreadable: 0 };
  } catch {
    let unreadable = 0;
    const readable = blocksOf(text).flatMap((block) => {
      const sound = [block, withWholeTexts(block)].find(isReadable);
      if (sound === undefined && /^BEGIN:VEVENT/i.test(block)) unreadable += 1;
      return sound ?? [];
    });
    const method = /^METHOD[;:].*$/im.exec(text)?.[0] ?? '';
    const calendar = ['BEGIN:VCALENDAR', method, ...readable, 'END:VCALENDAR'];
    return { components: parse(calendar.filter(Boolean).join('\n')), unreadable };
  }
}

/** The events and time zones of a file, as they stand there. */
function blocksOf(text: string): string[] {
  const blocks: string[] = [];
  let block: { kind: string; lines: string[] } | undefined;
  for (const line of text.split(/\r?\n/)) {
    const [, step, name = ''] = BEGIN_OR_END.exec(line) ?? [];
    const kind = name.toUpperCase();
    // One that was never ended ends where the next begins.
    if (step?.toUpperCase() === 'BEGIN') block = { kind, lines: [] };
    block?.lines.push(line);
    if (step?.toUpperCase() !== 'END' || block?.kind !== kind) continue;
    blocks.push(block.lines.join('\n'));
    block = undefined;
  }
  return blocks;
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
