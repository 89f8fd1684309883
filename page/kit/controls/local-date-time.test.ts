/*
 * Checks how field texts become moments while the browser is set to Berlin time.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { fromLocalDateTimeInput } from './local-date-time.ts';

const browser = cdp() as unknown as { send(method: string, input: object): Promise<unknown> };
const useTimeZone = (timezoneId: string) => browser.send('Emulation.setTimezoneOverride', { timezoneId });
beforeAll(() => useTimeZone('Europe/Berlin'));
afterAll(() => useTimeZone(''));

// 01:59 is still UTC+1, so it is 00:59Z; 03:00 is already UTC+2, so it is 01:00Z. The clocks skip
// 02:30.
test.each([
  ['2026-03-29T01:59', '2026-03-29T00:59:00.000Z'],
  ['2026-03-29T02:30', undefined],
  ['2026-03-29T03:00', '2026-03-29T01:00:00.000Z'],
  ['', undefined],
])('the time "%s" in the night when summer time begins is %s', (text, expected) => {
  // `toISOString` throws for an invalid date, so that one is compared as undefined.
  const time = fromLocalDateTimeInput(text);
  expect(Number.isNaN(time.getTime()) ? undefined : time.toISOString()).toBe(expected);
});
