import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { type OwnedProcess, startOwned, temporaryFolder } from '../../tests/mail-servers/owned-process.ts';

/**
 * A session bus of its own with an unlocked, empty keyring. Programs started with `env` find it; nothing they do
 * reaches the real desktop's keyring. With `keyring: false` the bus has no service
 * until `startKeyring()`.
 */
export async function startDesktopSession({ keyring = true, env: base = process.env } = {}) {
  const { path: folder, remove } = temporaryFolder('session');
  const config = join(folder, 'bus.conf');
  await writeFile(config, busConfig(folder, keyring));
  const directories = { XDG_DATA_HOME: join(folder, 'data'), XDG_RUNTIME_DIR: folder };

  const bus = startOwned('dbus-daemon', [`--config-file=${config}`, '--nofork', '--print-address'], {
    ...base,
    ...directories,
  });
  const [address] = await Promise.race([once(bus.stdout, 'data'), bus.ended]);
  if (!bus.isRunning()) throw new Error(`The session bus did not start: ${bus.errors()}`);
  const env = { ...base, ...directories, DBUS_SESSION_BUS_ADDRESS: String(address).trim() };
  let service: OwnedProcess | undefined;

  async function start() {
    service = await startKeyring(env);
  }

  if (keyring) await start();
  return {
    env,
    startKeyring: start,
    /** As the desktop does when the screen locks. There is nobody here to unlock it. */
    async lockKeyring() {
      await promisify(execFile)(
        'dbus-send',
        [
          ...['--session', '--print-reply', '--dest=org.freedesktop.secrets', '/org/freedesktop/secrets'],
          'org.freedesktop.Secret.Service.Lock',
          'array:objpath:/org/freedesktop/secrets/collection/login',
        ],
        { env },
      );
    },
    async close() {
      await service?.stop();
      await bus.stop();
      await remove();
    },
  };
}
export type DesktopSession = Awaited<ReturnType<typeof startDesktopSession>>;

async function startKeyring(env: NodeJS.ProcessEnv) {
  const service = startOwned(
    'gnome-keyring-daemon',
    ['--foreground', '--unlock', '--components=secrets'],
    env,
  );
  service.stdin.end('sandbox');
  const question = [
    ...[
      '--session',
      '--print-reply',
      '--dest=org.freedesktop.DBus',
      '/',
      'org.freedesktop.DBus.NameHasOwner',
    ],
    'string:org.freedesktop.secrets',
  ];
  for (;;) {
    const { stdout } = await promisify(execFile)('dbus-send', question, { env });
    if (stdout.includes('boolean true')) return service;
    if (!service.isRunning()) throw new Error(`The keyring did not start: ${service.errors()}`);
    await pause(10);
  }
}

const busConfig = (folder: string, services: boolean) => `<!DOCTYPE busconfig PUBLIC
  "-//freedesktop//DTD D-Bus Bus Configuration 1.0//EN"
  "http://www.freedesktop.org/standards/dbus/1.0/busconfig.dtd">
<busconfig>
  <type>session</type>
  <listen>unix:dir=${folder}</listen>
  ${services ? '<standard_session_servicedirs/>' : ''}
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/>
    <allow eavesdrop="true"/>
    <allow own="*"/>
  </policy>
</busconfig>
`;
