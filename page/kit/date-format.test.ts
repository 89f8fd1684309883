/*
 * Checks that one writer made by `dateFormat` follows the browser's time zone as it changes.
 */
import { afterAll, expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { dateFormat } from './date-format.ts';

const browser = cdp() as unknown as { send(method: string, input: object): Promise<unknown> };
const travelTo = (timezoneId: string) => browser.send('Emulation.setTimezoneOverride', { timezoneId });
afterAll(() => travelTo(''));

test('after a flight, times are written in the new time zone', async () => {
  // Made once, before the loop: a new writer for each zone couldn't reveal one that keeps its
  // first zone.
  const write = dateFormat({ day: 'numeric', month: 'long', hour: '2-digit', minute: '2-digit' });
  const written = [];
  for (const zone of ['Europe/Moscow', 'Asia/Vladivostok', 'Europe/Berlin']) {
    await travelTo(zone);
    written.push(...['2026-01-31T17:30:00Z', '2026-07-01T07:00:00Z'].map((time) => write(new Date(time))));
  }
  // 17:30Z is 20:30 in Moscow at UTC+3, but already 03:30 the next day in Vladivostok at UTC+10.
  expect(written).toEqual([
    ...['31 января в 20:30', '1 июля в 10:00'],
    ...['1 февраля в 03:30', '1 июля в 17:00'],
    ...['31 января в 18:30', '1 июля в 09:00'],
  ]);
});
