import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { type OwnedProcess, startOwned, temporaryFolder } from '../owned-process.ts';

/**
 * Starts a session bus of its own with an unlocked, empty keyring. Programs started with `env` use it and can't reach
 * the real desktop's keyring. With `keyring: false` the bus has no such service until `startKeyring()`.
 */
export async function startDesktopSession({ keyring = true, env: base = process.env } = {}) {
  const { path: folder, remove } = temporaryFolder('session');
  const config = join(folder, 'bus.conf');
  await writeFile(config, busConfig(folder, keyring));
  const bus = startOwned('dbus-daemon', [`--config-file=${config}`, '--nofork', '--print-address'], base);
  const [address] = await Promise.race([once(bus.stdout, 'data'), bus.ended]);
  if (!bus.isRunning()) throw new Error(`The session bus did not start: ${bus.errors()}`);
  const env = { ...base, DBUS_SESSION_BUS_ADDRESS: String(address).trim() };
  let service: OwnedProcess | undefined;

  async function start() {
    service = await startKeyring(folder, env);
  }

  if (keyring) await start();
  return {
    env,
    startKeyring: start,
    /** Locks the keyring, as the desktop does with the screen. Nothing here can unlock it. */
    lockKeyring: () =>
      ask(env, KEYRING, 'Secret.Service.Lock', 'array:objpath:/org/freedesktop/secrets/collection/login'),
    async close() {
      await service?.stop();
      await bus.stop();
      await remove();
    },
  };
}
export type DesktopSession = Awaited<ReturnType<typeof startDesktopSession>>;

async function startKeyring(folder: string, env: NodeJS.ProcessEnv) {
  const service = startOwned(
    'gnome-keyring-daemon',
    ['--foreground', '--unlock', '--components=secrets', `--control-directory=${folder}`],
    // The folder of the keyring's files.
    { ...env, XDG_DATA_HOME: folder },
  );
  service.stdin.end('sandbox');
  while (!(await ask(env, BUS, 'DBus.NameHasOwner', `string:${KEYRING.service}`)).includes('boolean true')) {
    if (!service.isRunning()) throw new Error(`The keyring did not start: ${service.errors()}`);
    await pause(10);
  }
  return service;
}

const BUS = { service: 'org.freedesktop.DBus', path: '/' };
const KEYRING = { service: 'org.freedesktop.secrets', path: '/org/freedesktop/secrets' };

async function ask(env: NodeJS.ProcessEnv, { service, path }: typeof BUS, method: string, input: string) {
  const call = ['--session', '--print-reply', `--dest=${service}`, path, `org.freedesktop.${method}`, input];
  const { stdout } = await promisify(execFile)('dbus-send', call, { env });
  return stdout;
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
