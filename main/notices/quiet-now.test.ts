/*
 * Runs `isQuietNow` in a child process whose time zone is switched between two calls, and compares
 * what it prints.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';

test("after the system's time zone changes, quiet hours and all local times use the new one", ({ skip }) => {
  skip(process.platform === 'win32', 'Windows tells its zone in another way, which no test can change.');
  // The child process gets an `/etc` of its own, where the test can change the time zone.
  const script = `
    import { rmSync, symlinkSync } from 'node:fs';
    import { setTimeout as delay } from 'node:timers/promises';
    import { isQuietNow } from '${import.meta.dirname}/quiet-now.ts';
    const newYear = new Date('2027-01-01T00:30:00Z');
    const night = { accountIds: [], quietEnabled: true, quietStart: '22:00', quietEnd: '08:00', showPreview: false };
    for (const zone of ['Europe/Moscow', 'America/New_York']) {
      rmSync('/etc/localtime', { force: true });
      symlinkSync('/usr/share/zoneinfo/' + zone, '/etc/localtime');
      const isQuiet = isQuietNow(night, newYear);
      console.log(isQuiet, newYear.toLocaleString('ru'), Intl.DateTimeFormat().resolvedOptions().timeZone);
      await delay(1_100);
    }`;
  // `TZ` would take precedence over `/etc/localtime`, and the switch would then have no effect.
  const { TZ, ...env } = process.env;
  // The mapped root user may mount inside the new namespace without real root rights, and the
  // computer's own `/etc` stays untouched.
  const inOwnNamespace = ['--mount', '--map-root-user', 'sh', '-c'];
  // After `sh -c`, the next arguments become `$0` and `$1`, here the path of Node and the script.
  const start = 'mount -t tmpfs tmpfs /etc && exec "$0" --input-type=module --eval "$1"';
  const printed = execFileSync('unshare', [...inOwnNamespace, start, process.execPath, script], { env });
  // The same instant, 00:30 UTC, is 03:30 in Moscow, between 22:00 and 08:00, but 19:30 in New
  // York, before the quiet hours.
  expect(printed.toString().trim().split('\n')).toEqual([
    'true 01.01.2027, 03:30:00 Europe/Moscow',
    'false 31.12.2026, 19:30:00 America/New_York',
  ]);
});
