/*
 * Starts a child Node process that switches its own system zone twice, calls `followTimeZone`
 * after each switch and prints one fixed instant in local time. The script waits 1,100 ms between
 * the zones because `followTimeZone` does nothing within 1,000 ms of its last look.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';

test("after the system's time zone changes, local times use the new one", ({ skip }) => {
  skip(process.platform === 'win32', 'Windows tells its zone in another way, which no test can change.');
  // The child process gets an `/etc` of its own, where the test can change the time zone.
  const script = `
    import { rmSync, symlinkSync } from 'node:fs';
    import { setTimeout as delay } from 'node:timers/promises';
    import { followTimeZone } from '${import.meta.dirname}/system-time-zone.ts';
    const newYear = new Date('2027-01-01T00:30:00Z');
    for (const zone of ['Europe/Moscow', 'America/New_York']) {
      rmSync('/etc/localtime', { force: true });
      symlinkSync('/usr/share/zoneinfo/' + zone, '/etc/localtime');
      followTimeZone();
      console.log(newYear.getHours(), newYear.toLocaleString('ru'), Intl.DateTimeFormat().resolvedOptions().timeZone);
      await delay(1_100);
    }`;
  // `followTimeZone` returns early when TZ is set, so the child must not inherit it.
  const { TZ, ...env } = process.env;
  const inOwnNamespace = ['--mount', '--map-root-user', 'sh', '-c'];
  const start = 'mount -t tmpfs tmpfs /etc && exec "$0" --input-type=module --eval "$1"';
  const printed = execFileSync('unshare', [...inOwnNamespace, start, process.execPath, script], { env });
  // 00:30 UTC is 03:30 at UTC+3, but 19:30 of the previous day at UTC-5.
  expect(printed.toString().trim().split('\n')).toEqual([
    '3 01.01.2027, 03:30:00 Europe/Moscow',
    '19 31.12.2026, 19:30:00 America/New_York',
  ]);
});
