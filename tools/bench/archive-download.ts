import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { createMailArchiveSync } from '../../main/archive/mail-archive-sync.ts';
import { MailService } from '../../main/services/mail/mail-service.ts';
import { longestPause } from '../../tests/longest-pause.ts';
import { type Dovecot, type MailUser, startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { temporaryFolder } from '../../tests/mail-servers/owned-process.ts';
import { testAccount } from '../../tests/mail-servers/test-account.ts';
import { openTestArchive } from '../../tests/test-archive.ts';

const MESSAGES = Number(process.env.N ?? 20_000);
const FOLDERS = 30;
const user = { email: 'anna@velmora.test', password: 'secret' };

await using server = await startDovecot({ users: [user] });
const each = Math.ceil(MESSAGES / FOLDERS);
for (let folder = 0; folder < FOLDERS; folder += 1) {
  const path = folder === 0 ? 'INBOX' : `Папка ${folder}`;
  await server.addMessages(user.email, path, Array.from({ length: each }, (_, index) => letter(folder * each + index)));
}
const account = testAccount(user, server);
const mail = new MailService();
await using test = await openTestArchive();
const sync = createMailArchiveSync({ archive: test.archive, mail, loadAccounts: async () => [account], describeError: String });
console.log('filled');
let start = performance.now();
const pause = await longestPause(async () => {
  sync.start();
  for (;;) {
    await delay(500);
    const status = await sync.status();
    const [one] = status.accounts;
    if (process.env.V) console.log(one);
    if (one && one.folders >= FOLDERS && one.completedFolders === one.folders) break;
  }
});
console.log('program ms', performance.now() - start, 'pause', pause, await test.archive.count(account.id));
await sync.stop();
start = performance.now();
await mbsync(server, user);
console.log('mbsync ms', performance.now() - start);

async function mbsync(server: Dovecot, { email, password }: MailUser) {
  const folder = temporaryFolder('mbsync');
  await mkdir(join(folder.path, 'mail'));
  await writeFile(join(folder.path, 'certificate.pem'), server.certificate.cert);
  await writeFile(
    join(folder.path, 'config'),
    `IMAPStore server
Host ${server.host}
Port ${server.port}
User ${email}
Pass ${password}
SSLType IMAPS
CertificateFile ${join(folder.path, 'certificate.pem')}

MaildirStore local
Path ${join(folder.path, 'mail')}/
Inbox ${join(folder.path, 'mail')}/INBOX
SubFolders Verbatim

Channel all
Far :server:
Near :local:
Patterns *
Create Near
Sync Pull
SyncState *
`,
  );
  const child = spawn('mbsync', ['-q', '-c', join(folder.path, 'config'), 'all'], { stdio: 'inherit' });
  const [code] = await once(child, 'exit');
  if (process.env.V) spawn('sh', ['-c', `find ${folder.path}/mail -type f | wc -l`], { stdio: 'inherit' });
  await delay(200);
  await folder.remove();
  if (code !== 0) throw new Error(`mbsync ended with ${code}`);
}

function letter(index: number): { source: string } {
  const head = `From: Борис <b${index}@velmora.test>\r\nTo: ${user.email}\r\nSubject: Letter ${index}\r\nMessage-ID: <${index}@x>`;
  return {
    source: `${head}\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n${'Добрый день! '.repeat(80)}\r\n`,
  };
}
