import { symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

/**
 * Stands in for Ubuntu's browser, which is a link to the program that starts all snaps. Returns the link. `start` is the
 * shell command that then starts a real browser.
 */
export async function createSnap(folder: string, name: string, start: string): Promise<string> {
  const program = join(folder, 'snap');
  const browser = join(folder, name);
  await writeFile(program, `${RULES}${start}\n`, { mode: 0o755 });
  await symlink(program, browser);
  return browser;
}

const RULES = `#!/bin/sh
# Only the user's systemd can start a snap, and it can be reached only on this bus.
bus=unix:path=/run/user/$(id -u)/bus
[ "\${DBUS_SESSION_BUS_ADDRESS:-$bus}" = "$bus" ] || exit 1
# AppArmor replaces inherited sockets by /dev/null.
for fd in 2 3 4; do [ ! -S /dev/fd/$fd ] || eval "exec $fd<>/dev/null"; done
`;
