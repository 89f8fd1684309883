import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';

/** Where the system names its zone only by a copied file, a look takes 20 ms. */
const LOOK_EVERY = 1_000;
const WINDOWS_ZONE = String.raw`HKLM\SYSTEM\CurrentControlSet\Control\TimeZoneInformation`;

let looked = -LOOK_EVERY;
let windowsZone: string | undefined;

/** After a journey the system has another time zone than at the start. Call this before work that asks for local time. */
export function followTimeZone(): void {
  // The user may have chosen another one for this program.
  if (process.env.TZ !== undefined || performance.now() - looked < LOOK_EVERY) return;
  looked = performance.now();
  // Node keeps the zone of its start until this variable is touched, also when it isn't there.
  delete process.env.TZ;
}

/** On Windows Node never looks again, and must be told. To be called at the start, and when the zone may have changed. */
export async function followWindowsTimeZone(systemRoot = process.env.SystemRoot ?? ''): Promise<void> {
  const program = join(systemRoot, 'System32', 'reg.exe');
  const question = ['query', WINDOWS_ZONE, '/v', 'TimeZoneKeyName'];
  const { stdout } = await promisify(execFile)(program, question, { windowsHide: true });
  const [, name] = /REG_SZ\s+(.+?)\s*$/m.exec(stdout) ?? [];
  const isNew = windowsZone !== undefined && name !== windowsZone;
  windowsZone = name;
  if (!isNew || name === undefined || process.env.TZ !== undefined) return;
  const { findIana } = await import('windows-iana');
  const [zone] = findIana(name);
  if (zone === undefined) return;
  process.env.TZ = zone;
  // The zone stays, but programs that are started from here follow the system by themselves.
  delete process.env.TZ;
}
