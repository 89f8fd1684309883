import { readFileSync } from 'node:fs';
import ICAL from 'ical.js';
import { expect, test } from 'vitest';
import { DAY_MS } from '../calendar-events.ts';
import { newAllowance, readRule, recurrenceDays } from './recurrence.ts';

const dayNumber = (day: string) => Date.parse(day) / DAY_MS;

function daysOf(rule: string, start: string, from: string, to: string): string {
  const [, , , parts] = ICAL.parse.property(`RRULE:${rule}`) as [
    string,
    object,
    string,
    Record<string, unknown>,
  ];
  const read = readRule(parts, newAllowance());
  if (!read) throw new Error(`not supported: ${rule}`);
  const days = [...recurrenceDays(read, dayNumber(start), { from: dayNumber(from), to: dayNumber(to) })];
  return days
    .filter((day) => day >= dayNumber(from))
    .slice(0, 20)
    .map((day) => new Date(day * DAY_MS).toISOString().slice(0, 10))
    .join(' ');
}

// The expected days come from python3-dateutil. Rules that it handles wrongly are left out: weekdays both with and
// without a number, and BYWEEKNO=52, where it misses days in January.
test('299 mostly random rules give the same days as another implementation', () => {
  const samples = readFileSync(new URL('./recurrences.txt', import.meta.url), 'utf8');
  const different = samples
    .trimEnd()
    .split('\n')
    .filter((sample) => {
      const [rule = '', start = '', from = '', to = '', days] = sample.split('\t');
      return daysOf(rule, start, from, to) !== days;
    });
  expect(different).toEqual([]);
});
