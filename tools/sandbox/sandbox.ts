import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { startDesktopSession } from '../../tests/desktop/desktop-session.ts';
import { startVirtualDisplay } from '../../tests/desktop/virtual-display.ts';
import { startGoogleServer } from '../../tests/google-services/google-server.ts';
import { trustedCertificate } from '../../tests/mail-servers/certificate.ts';
import { startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { startSmtp } from '../../tests/mail-servers/smtp.ts';
import { temporaryFolder } from '../../tests/owned-process.ts';
import { fillMailboxes, sampleAccounts } from '../../tests/sample-mail/mailboxes.ts';
import { startSyncServer } from '../../tests/sync-service/sync-server.ts';
import { buildPageIfOlder } from '../page-build/build-page.ts';
import {
  connectedUsers,
  connectMail,
  fillConnectedMail,
  outlookServers,
  startOutlookSmtp,
} from './connected-mail.ts';
import { addGoogleAccount, calendarClient, connectGoogle } from './google-account.ts';
import { namedServers } from './mail-names.ts';
import { addSyncAccount } from './sync-account.ts';
import { callBridge, startProgram } from './window-access.ts';

type Options = {
  /** Adds the sample mailboxes to the profile. */
  account?: boolean;
  /** The number of messages in the large folder. */
  messages?: number;
  /** Opens the window on a virtual screen, even if there is a real one. */
  hidden?: boolean;
  /** The number of computers of the same person, each with its own profile. Only the first has the mailboxes. */
  devices?: number;
  /** With "new" the desktop asks for the password of a new keyring when the first data is stored. */
  keyring?: 'new' | 'open' | 'none';
};

/**
 * Starts the whole program in an isolated environment: its own session bus and keyring, mail servers with sample mail, a
 * sync service and Google with an account each, and a new profile. `close()` leaves no processes or files behind.
 */
export async function startSandbox(options: Options = {}) {
  const { account = true, messages = 1000, hidden = false, devices: deviceCount = 1 } = options;
  const { keyring = 'open' } = options;
  await using started = new AsyncDisposableStack();
  const folder = temporaryFolder('sandbox');
  started.defer(folder.remove);

  const users = [...sampleAccounts, ...connectedUsers];
  const google = started.use(
    await startGoogleServer({
      async onSent({ recipients, source }) {
        const { imap } = await mailServers;
        for (const { email } of users) {
          if (recipients.includes(email)) await imap.addMessages(email, 'INBOX', [{ source }]);
        }
      },
    }),
  );

  async function startMailServers() {
    const imap = started.use(await startDovecot({ users }));
    const settings: Parameters<typeof startSmtp>[0] = {
      users,
      deliverTo: imap,
      passOn: ({ from, to, source }) => google.service.arrive({ from, recipients: to, source }),
    };
    const smtp = started.use(await startSmtp(settings));
    return { imap, smtp, outlookSmtp: started.use(await startOutlookSmtp(settings)) };
  }

  async function startMail() {
    const { imap, smtp } = await mailServers;
    await Promise.all([fillMailboxes(imap, { messages }), fillConnectedMail(imap)]);
    return { imap, smtp };
  }

  async function startDevices() {
    const certificate = join(folder.path, 'certificate.pem');
    await writeFile(certificate, (await trustedCertificate()).cert);
    const { service } = started.use(await startSyncServer());
    const [user] = await Promise.all([addSyncAccount(service), addGoogleAccount(google.service)]);
    connectGoogle(google.service, service, user);
    let env: NodeJS.ProcessEnv = {
      ...process.env,
      ...calendarClient(google.service),
      NODE_EXTRA_CA_CERTS: certificate,
    };
    if (hidden || !(env.DISPLAY || env.WAYLAND_DISPLAY)) {
      const display = await startVirtualDisplay();
      started.defer(display.close);
      env = { ...env, DISPLAY: display.name, WAYLAND_DISPLAY: undefined };
    }
    // Built once before, because otherwise all programs would build it into the same folder at the same time.
    await buildPageIfOlder();
    const starting = Array.from({ length: deviceCount }, (_, index) =>
      startDevice(env, service.origin, index),
    );
    return { service, user, devices: await Promise.all(starting) };
  }

  async function startDevice(base: NodeJS.ProcessEnv, sync: string, index: number) {
    const profile = join(folder.path, index === 0 ? 'profile' : `profile-${index + 1}`);
    const session = await startDesktopSession({ keyring, env: { ...base, VELMORA_PROFILE: profile } });
    started.defer(session.close);
    const servers = await mailServers;
    const outlook = outlookServers(servers.imap, servers.outlookSmtp);
    const standIns = { sync, google: google.origin, outlook };
    const { address, stop, ...program } = await startProgram(session.env, standIns);
    started.defer(stop);
    return { ...program, profile, browser: address, env: session.env, standIns };
  }

  const mailServers = startMailServers();
  const mail = startMail();
  const [{ imap, smtp }, { service, user, devices }] = await Promise.all([mail, startDevices()]);
  connectMail(service, user, { imap, smtp });
  const [first] = devices;
  if (!first) throw new Error('A sandbox has at least one device');
  const servers = namedServers(imap, smtp);
  if (account) {
    for (const { email, password, displayName } of sampleAccounts) {
      const mailbox = { provider: 'custom', email, password, displayName, ...servers } as const;
      await callBridge(first.page, 'addAccount', mailbox);
    }
  }

  const all = started.move();
  let closing: Promise<void> | undefined;
  return {
    imap,
    smtp,
    /** The stand-in of the sync service, which can be made to fail. */
    syncService: service,
    /** The stand-in of Google, which can be made to fail too. */
    google: google.service,
    devices,
    /** The first device's members. `env` and `standIns` are needed to start another program in this environment. */
    ...first,
    /** Resolves with the exit codes when all windows are closed and their programs have ended. */
    ended: Promise.all(devices.map(({ ended }) => ended.then(([code]) => Number(code)))),
    programErrors: () => devices.map(({ errors }) => errors()).join(''),
    close() {
      closing ??= all.disposeAsync();
      return closing;
    },
  };
}
export type Sandbox = Awaited<ReturnType<typeof startSandbox>>;
