/*
 * Starts a Cyrus IMAP server in a temporary folder for tests. The folder receives the certificate,
 * both configuration files and a socket at which `checkSignIns` answers password questions from
 * the list of users. All of this must exist before the folder changes its owner and the server
 * starts. `startCyrus` returns once the server has greeted on its port.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { chmod, mkdir, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { startOwned, temporaryFolder } from '../owned-process.ts';
import { trustedCertificate } from './certificate.ts';
import type { MailUser } from './dovecot.ts';
import { freePort } from './free-port.ts';
import { waitForGreeting } from './greeting.ts';

/**
 * Another real IMAP server, to see that nothing hangs on the ways of Dovecot. It makes each mailbox, with its special
 * folders, at the first sign-in, and ends with `close()`, at the latest with the test process.
 */
export async function startCyrus({ users }: { users: readonly MailUser[] }) {
  const certificate = await trustedCertificate();
  const { path: folder, remove } = temporaryFolder('cyrus');
  const port = await freePort();
  // It serves no mail as root.
  const owner = process.getuid?.() === 0 ? 'cyrus' : userInfo().username;
  const config = join(folder, 'imapd.conf');
  const signInCheck = join(folder, 'sign-in');

  for (const name of ['mail', 'state/db', 'state/socket']) {
    await mkdir(join(folder, name), { recursive: true });
  }
  await writeFile(join(folder, 'certificate.pem'), certificate.cert);
  await writeFile(join(folder, 'key.pem'), certificate.key);
  await writeFile(config, imapdConfig(folder, owner, signInCheck));
  // The server listens on the loopback address only, and `-s` makes it speak TLS from the first
  // byte.
  const service = `imaps cmd="imapd -s -C ${config}" listen="127.0.0.1:${port}" prefork=1`;
  const services = join(folder, 'cyrus.conf');
  await writeFile(services, `START {\n}\nSERVICES {\n${service}\n}\nEVENTS {\n}\n`);
  // The socket must be listening before the server can ask about a password.
  const checking = await checkSignIns(signInCheck, users);
  // Comes after the last file is written, so that the server's user owns everything, including the
  // mail folders it has to fill.
  execFileSync('chown', ['-R', owner, folder]);

  const server = startOwned('cyrmaster', ['-D', '-C', config, '-M', services, '-p', join(folder, 'pid')]);
  // The callback turns an early exit of the server into an error with its output, instead of a
  // wait for a greeting that can't come.
  await waitForGreeting(port, certificate.cert, () => {
    if (!server.isRunning()) throw new Error(`Cyrus did not start: ${server.errors()}`);
  });

  async function close() {
    // The server stops first, because it still uses the socket and the folder that go next.
    await server.stop();
    checking.close();
    await remove();
  }
  return { host: 'localhost', port, close, [Symbol.asyncDispose]: close };
}

/**
 * `sasl_saslauthd_path` leads password checks to the socket of `checkSignIns`. `altnamespace` puts
 * folders beside the inbox instead of below it, and `unixhierarchysep` separates their levels with
 * a slash.
 */
const imapdConfig = (folder: string, owner: string, signInCheck: string) => `
cyrus_user: ${owner}
configdirectory: ${folder}/state
defaultpartition: default
partition-default: ${folder}/mail
tls_server_cert: ${folder}/certificate.pem
tls_server_key: ${folder}/key.pem
sasl_mech_list: PLAIN
sasl_pwcheck_method: saslauthd
sasl_saslauthd_path: ${signInCheck}
virtdomains: userid
defaultdomain: localhost
altnamespace: yes
unixhierarchysep: yes
autocreate_quota: 0
autocreate_inbox_folders: Sent | Drafts | Trash | Spam | Archive
xlist-sent: Sent
xlist-drafts: Drafts
xlist-trash: Trash
xlist-junk: Spam
xlist-archive: Archive
specialusealways: yes
`;

/** Answers the server's question whether a password is right. Each of the four texts it sends follows its length. */
async function checkSignIns(path: string, users: readonly MailUser[]) {
  const server = createServer((socket) => {
    socket.once('data', (asked) => {
      const texts: string[] = [];
      for (let at = 0; at < asked.length; ) {
        // The length takes two bytes and doesn't count itself: for `anna` at position 0 it is 4,
        // so the text ends at 6, where the next length starts.
        const end = at + 2 + asked.readUInt16BE(at);
        texts.push(asked.toString('utf8', at + 2, end));
        at = end;
      }
      // The third text plays no part in the check. Name and domain arrive separately and are
      // joined again to compare them with the user's address.
      const [name, password, , domain] = texts;
      const isRight = users.some((user) => user.email === `${name}@${domain}` && user.password === password);
      // The reply has the same form as the question: a length of 2, then two letters.
      socket.end(Buffer.concat([Buffer.from([0, 2]), Buffer.from(isRight ? 'OK' : 'NO')]));
    });
  });
  await once(server.listen(path), 'listening');
  // The server may run as another user, who needs write permission to connect. The file exists
  // only once the server listens.
  await chmod(path, 0o777);
  return server;
}
