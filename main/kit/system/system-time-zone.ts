import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';

/** Some systems have only a copy of the zone file, and finding its name takes 20 ms. */
const LOOK_EVERY = 1_000;
const WINDOWS_ZONE = String.raw`HKLM\SYSTEM\CurrentControlSet\Control\TimeZoneInformation`;

let looked = -LOOK_EVERY;
let windowsZone: string | undefined;

/** The system's time zone may change after the start, for example on a journey. Call this before work with local times. */
export function followTimeZone(): void {
  // A TZ variable set by the user takes precedence.
  if (process.env.TZ !== undefined || performance.now() - looked < LOOK_EVERY) return;
  looked = performance.now();
  // Node reads the system's zone again whenever this variable is changed, even if it doesn't exist.
  delete process.env.TZ;
}

/**
 * On Windows Node never reads the zone again, so it is set here. Call this at the start and when the zone may have changed.
 */
export async function followWindowsTimeZone(systemRoot = process.env.SystemRoot ?? ''): Promise<void> {
  const program = join(systemRoot, 'System32', 'reg.exe');
  const question = ['query', WINDOWS_ZONE, '/v', 'TimeZoneKeyName'];
  const { stdout } = await promisify(execFile)(program, question, { windowsHide: true });
  const [, name] = /REG_SZ\s+(.+?)\s*$/m.exec(stdout) ?? [];
  const isNew = windowsZone !== undefined && name !== windowsZone;
  windowsZone = name;
  if (!isNew || name === undefined || process.env.TZ !== undefined) return;
  const { zoneOfWindows } = await import('./windows-zones.ts');
  const zone = zoneOfWindows(name);
  if (zone === undefined) return;
  process.env.TZ = zone;
  // Node keeps the zone, but child processes don't inherit the variable and follow the system.
  delete process.env.TZ;
}
