import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { chmod, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { connect } from 'node:tls';
import { promisify } from 'node:util';
import { type OwnedProcess, startOwned, temporaryFolder } from '../owned-process.ts';
import type { AccessTokens } from './access-tokens.ts';
import { type Certificate, trustedCertificate } from './certificate.ts';
import { type Capability, dovecotSettings, type SpecialFolders } from './dovecot-settings.ts';
import { freePort } from './free-port.ts';
import {
  addToMaildir,
  addToMaildirs,
  createMaildir,
  renewUidValidity,
  type StoredMessage,
} from './maildir.ts';
import { startSignInCheck } from './sign-in-check.ts';

export type MailUser = {
  email: string;
  password: string;
  /** Tokens that open the mailbox too, through XOAUTH2. */
  accessTokens?: AccessTokens;
};

const SPECIAL_FOLDERS: SpecialFolders = {
  '\\Sent': 'Отправленные',
  '\\Drafts': 'Черновики',
  '\\Trash': 'Корзина',
  '\\Junk': 'Спам',
  '\\Archive': 'Архив',
};

/**
 * Starts a real IMAP server for a test: `const imap = await startDovecot({ users: [...] })`, then connect to
 * `imap.host` and `imap.port` with TLS and a user's e-mail and password. `imap.close()` ends it, at the latest the
 * end of the test process. Folder paths here use "/", whatever separator the server shows.
 */
export async function startDovecot(options: {
  users: readonly MailUser[];
  /** Extensions that this server lacks, such as MOVE, UIDPLUS or SPECIAL-USE. */
  without?: readonly Capability[];
  specialFolders?: SpecialFolders;
  separator?: string;
  /** The maximum number of simultaneous connections per user. */
  connections?: number;
  /** By default one that this process trusts. */
  certificate?: Certificate;
  /** The address of another process that checks the users' passwords, instead of a check in this process. */
  signInAddress?: string;
}) {
  const { without = [], specialFolders = SPECIAL_FOLDERS, separator = '/' } = options;
  const { connections = 200 } = options;
  const certificate = options.certificate ?? (await trustedCertificate());
  const users = new Map(options.users.map((user) => [user.email, user]));
  const signInCheck = await startSignInCheck(users);
  const signInAddress = options.signInAddress ?? signInCheck.address;
  const { path: folder, remove } = temporaryFolder('dovecot');
  const port = await freePort();
  const mailRoot = (email: string) => join(folder, 'home', email, 'mail');
  const backupOf = (email: string) => join(folder, `backup of ${email}`);
  const log = () => readFile(join(folder, 'log'), 'utf8').catch(() => '');
  let server: OwnedProcess | undefined;

  await chmod(folder, 0o755);
  await mkdir(join(folder, 'home'));
  for (const { email } of options.users) await createFolder(email, 'INBOX');
  const settings = { folder, port, specialFolders, separator, without, connections, signInAddress };
  await writeFile(join(folder, 'dovecot.conf'), dovecotSettings(settings));
  await writeFile(join(folder, 'certificate.pem'), certificate.cert);
  await writeFile(join(folder, 'key.pem'), certificate.key);

  async function createFolder(email: string, path: string) {
    return createMaildir(mailRoot(email), path);
  }

  /** Starts the server again on the same port. */
  async function start() {
    server = startOwned('dovecot', ['-F', '-c', join(folder, 'dovecot.conf')]);
    while (!(await greets(port, certificate.cert))) {
      if (!server.isRunning()) throw new Error(`Dovecot did not start: ${server.errors()}${await log()}`);
      await pause(20);
    }
  }

  /** Ends the server and all its connections; the mail stays. */
  async function stop() {
    await server?.stop();
  }

  async function close() {
    await stop();
    await signInCheck.close();
    await remove();
  }

  await start();
  return {
    host: 'localhost',
    port,
    certificate,
    start,
    stop,
    close,
    [Symbol.asyncDispose]: close,
    /** The passwords and tokens that it has refused, in their order. */
    refusedSignIns: signInCheck.refused,
    /** Returns the server's log, for example to see why it refused something. */
    log,
    createFolder,
    async addMessages(email: string, path: string, messages: readonly StoredMessage[]) {
      await addToMaildir(await createFolder(email, path), messages);
    },
    async addLabelled(email: string, paths: readonly string[], messages: readonly StoredMessage[]) {
      const folders: string[] = [];
      for (const path of paths) folders.push(await createFolder(email, path));
      await addToMaildirs(folders, messages);
    },
    async renewUidValidity(email: string, path: string) {
      await renewUidValidity(await createFolder(email, path));
    },
    async backUp(email: string) {
      await copyFolder(mailRoot(email), backupOf(email));
    },
    /** Restores the whole mailbox from its backup, as after a broken disk. */
    async restore(email: string) {
      await stop();
      await rm(mailRoot(email), { recursive: true });
      await copyFolder(backupOf(email), mailRoot(email));
      await start();
    },
    /** Changes the password; the old one no longer opens the mailbox. */
    changeUser(user: MailUser) {
      users.set(user.email, user);
    },
  };
}
export type Dovecot = Awaited<ReturnType<typeof startDovecot>>;

const copyFolder = (from: string, to: string) => promisify(execFile)('cp', ['--archive', from, to]);

async function greets(port: number, ca: string): Promise<boolean> {
  const socket = connect({ port, host: 'localhost', ca });
  try {
    await once(socket, 'data', { signal: AbortSignal.timeout(5000) });
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}
