import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { type OwnedProcess, startOwned, temporaryFolder } from '../owned-process.ts';

/** Starts the window in which a keyring's password is asked for. */
const PROMPTER = 'org.gnome.keyring.SystemPrompter.service';

type Options = {
  /**
   * "new": no program has stored a password yet, so the service has no keyring. "open": it has one, which needs no
   * password. "none": there is no such service until `startKeyring()`. "wallet": the same, but KWallet is installed.
   */
  keyring: 'new' | 'open' | 'none' | 'wallet';
  env?: NodeJS.ProcessEnv;
};

/** Starts a session bus of its own. Programs started with `env` use it and can't reach the real desktop's keyring. */
export async function startDesktopSession({ keyring, env: base = process.env }: Options) {
  const { path: folder, remove } = temporaryFolder('session');
  const config = join(folder, 'bus.conf');
  const prompter = join(folder, 'prompter');
  await mkdir(prompter);
  await symlink(join('/usr/share/dbus-1/services', PROMPTER), join(prompter, PROMPTER));
  if (keyring === 'wallet') {
    for (const name of [OLD_WALLET, WALLET])
      await writeFile(join(prompter, `${name}.service`), walletService(name, folder));
  }
  const isInstalled = keyring === 'new' || keyring === 'open';
  const services = isInstalled ? '<standard_session_servicedirs/>' : `<servicedir>${prompter}</servicedir>`;
  await writeFile(config, busConfig(folder, services));
  const bus = startOwned('dbus-daemon', [`--config-file=${config}`, '--nofork', '--print-address'], base);
  const [address] = await Promise.race([once(bus.stdout, 'data'), bus.ended]);
  if (!bus.isRunning()) throw new Error(`The session bus did not start: ${bus.errors()}`);
  const env = { ...base, DBUS_SESSION_BUS_ADDRESS: String(address).trim() };
  let service: OwnedProcess | undefined;

  async function start(isOpen: boolean) {
    service = await startKeyring(folder, env, isOpen);
  }

  if (isInstalled) await start(keyring === 'open');
  return {
    env,
    /** What KWallet keeps. With the text "off", it is switched off. */
    walletFile: join(folder, WALLET_FILE),
    /** Starts GNOME's service, by default without a keyring. */
    startKeyring: (isOpen = false) => start(isOpen),
    /** Ends KWallet, as at the end of a session. The bus starts it again when it is asked for. */
    async endWallet() {
      const answer = await ask(env, BUS, 'DBus.GetConnectionUnixProcessID', `string:${WALLET}`);
      process.kill(Number(/uint32 (\d+)/.exec(answer)?.[1]));
      while ((await ask(env, BUS, 'DBus.NameHasOwner', `string:${WALLET}`)).includes('boolean true'))
        await pause(10);
    },
    /** Locks the keyring, as the desktop does with the screen. Nothing here can unlock it. */
    lockKeyring: () =>
      ask(env, KEYRING, 'Secret.Service.Lock', 'array:objpath:/org/freedesktop/secrets/aliases/default'),
    async close() {
      await service?.stop();
      await bus.stop();
      await remove();
    },
  };
}
export type DesktopSession = Awaited<ReturnType<typeof startDesktopSession>>;

async function startKeyring(folder: string, env: NodeJS.ProcessEnv, isOpen: boolean) {
  const service = startOwned(
    'gnome-keyring-daemon',
    [
      '--foreground',
      ...(isOpen ? ['--unlock'] : []),
      '--components=secrets',
      `--control-directory=${folder}`,
    ],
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

const WALLET = 'org.kde.kwalletd6';
/** The real KWallet 6 is also listed by this name, which it takes last. */
const OLD_WALLET = 'org.kde.kwalletd5';
const WALLET_FILE = 'wallet.json';

const walletService = (name: string, folder: string) => `[D-BUS Service]
Name=${name}
Exec=${process.execPath} ${join(import.meta.dirname, 'wallet-process.ts')} ${join(folder, WALLET_FILE)}
`;

const BUS = { service: 'org.freedesktop.DBus', path: '/' };
const KEYRING = { service: 'org.freedesktop.secrets', path: '/org/freedesktop/secrets' };

async function ask(env: NodeJS.ProcessEnv, { service, path }: typeof BUS, method: string, input: string) {
  const call = ['--session', '--print-reply', `--dest=${service}`, path, `org.freedesktop.${method}`, input];
  const { stdout } = await promisify(execFile)('dbus-send', call, { env });
  return stdout;
}

const busConfig = (folder: string, services: string) => `<!DOCTYPE busconfig PUBLIC
  "-//freedesktop//DTD D-Bus Bus Configuration 1.0//EN"
  "http://www.freedesktop.org/standards/dbus/1.0/busconfig.dtd">
<busconfig>
  <type>session</type>
  <listen>unix:dir=${folder}</listen>
  ${services}
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/>
    <allow eavesdrop="true"/>
    <allow own="*"/>
  </policy>
</busconfig>
`;
