import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { trustedCertificate } from '../../tests/mail-servers/certificate.ts';
import { startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { startSmtp } from '../../tests/mail-servers/smtp.ts';
import { temporaryFolder } from '../../tests/owned-process.ts';
import { fillMailboxes, sampleAccounts } from '../../tests/sample-mail/mailboxes.ts';
import { startVirtualDisplay } from '../../tests/virtual-display.ts';
import { startDesktopSession } from './desktop-session.ts';
import { callBridge, startProgram } from './window-access.ts';

type Options = {
  /** Add the sample mailboxes to the profile. */
  account?: boolean;
  /** How many messages the large folder holds. */
  messages?: number;
  /** Open the window where nobody sees it, even when there is a screen. */
  hidden?: boolean;
};

/**
 * The whole program in a private world: its own session bus and keyring, mail servers with sample mail, a fresh
 * profile. `close()` leaves no process and no file behind.
 */
export async function startSandbox({ account = true, messages = 1000, hidden = false }: Options = {}) {
  await using started = new AsyncDisposableStack();
  const folder = temporaryFolder('sandbox');
  started.defer(folder.remove);

  async function startMail() {
    const imap = started.use(await startDovecot({ users: sampleAccounts }));
    const smtp = started.use(await startSmtp({ users: sampleAccounts, deliverTo: imap }));
    await fillMailboxes(imap, { messages });
    return { imap, smtp };
  }

  async function startDesktop() {
    const certificate = join(folder.path, 'certificate.pem');
    await writeFile(certificate, (await trustedCertificate()).cert);
    const profile = join(folder.path, 'profile');
    let env: NodeJS.ProcessEnv = {
      ...process.env,
      NODE_EXTRA_CA_CERTS: certificate,
      VELMORA_PROFILE: profile,
    };
    if (hidden || !(env.DISPLAY || env.WAYLAND_DISPLAY)) {
      const display = await startVirtualDisplay();
      started.defer(display.close);
      env = { ...env, DISPLAY: display.name, WAYLAND_DISPLAY: undefined };
    }
    const session = await startDesktopSession({ env });
    started.defer(session.close);
    const program = await startProgram(session.env);
    started.defer(program.stop);
    return { env: session.env, profile, program };
  }

  const [{ imap, smtp }, { env, profile, program }] = await Promise.all([startMail(), startDesktop()]);
  const servers = {
    imap: { host: imap.host, port: imap.port, secure: true },
    smtp: { host: smtp.host, port: smtp.port, secure: smtp.secure },
  };
  if (account) {
    for (const { email, password, displayName } of sampleAccounts) {
      const mailbox = { provider: 'custom', email, password, displayName, ...servers } as const;
      await callBridge(program.page, 'addAccount', mailbox);
    }
  }

  const all = started.move();
  let closing: Promise<void> | undefined;
  return {
    imap,
    smtp,
    profile,
    /** What another program of this private world is started with. */
    env,
    page: program.page,
    browser: program.address,
    /** Settles when the window has been closed and the program has ended. */
    ended: program.ended,
    processId: program.processId,
    programErrors: program.errors,
    close() {
      closing ??= all.disposeAsync();
      return closing;
    },
  };
}
export type Sandbox = Awaited<ReturnType<typeof startSandbox>>;
