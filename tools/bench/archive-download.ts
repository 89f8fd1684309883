/*
 * Measures how long the archive takes to download a mailbox, beside mbsync copying the same one,
 * and how fast the result can be listed and searched. `archiveDownload` fills a Dovecot server and
 * times mbsync first. It then downloads into two separate archives: a partial one, watched for
 * pauses, and a full one, timed. The searches start only when the full copy is complete and its
 * sync has stopped, so no download competes with them.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import {
  createMailArchiveSync,
  type MailArchiveSync,
} from '../../main/archive/download/mail-archive-sync.ts';
import type { MailArchive } from '../../main/archive/store/mail-archive.ts';
import { createMailArchiveView } from '../../main/archive/view/mail-archive-view.ts';
import type { MailAccess } from '../../main/mail/access/mail-access.ts';
import { createMailService } from '../../main/mail/service/mail-service.ts';
import { openTestArchive } from '../../tests/archive/test-archive.ts';
import { isWholeCopy } from '../../tests/archive/whole-copy.ts';
import { longestPause } from '../../tests/longest-pause.ts';
import { type Dovecot, type MailUser, startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { startOwned, temporaryFolder } from '../../tests/owned-process.ts';
import { testAccount } from '../../tests/test-account.ts';
import { duration } from './duration.ts';
import type { Measurement } from './measurement.ts';

const MESSAGES = 20_000;
const FOLDERS = 30;
/** Watching for pauses takes processor time itself, so these letters are apart from the other measurements. */
const WATCHED = 2_000;
/**
 * Each letter carries this same text, and none of the queries below occurs in it.
 */
const TEXT = `${'Добрый день! Отправляю договор с правками, посмотрите, пожалуйста. '.repeat(20)}\r\n`;
const user = { email: 'anna@velmora.test', password: 'secret' };

/** Archives a mailbox, compared with a program that merely copies it, and then searches in it. */
export async function archiveDownload(): Promise<Measurement[]> {
  await using server = await startDovecot({ users: [user], specialFolders: {} });
  await fillMailbox(server);
  const account = testAccount(user, server);
  // Returns a sync that is still running, so the caller must stop it. The count is polled every 50
  // ms, which can add about that much to a measured time.
  const download = async (archive: MailArchive, isEnough: (downloaded: number) => boolean) => {
    const sync = createMailArchiveSync({
      archive,
      mail: createMailService(),
      loadAccounts: async () => [account],
      describeError: String,
    });
    sync.start();
    while (!isEnough(await archive.count(account.id))) await delay(50);
    return sync;
  };

  // Includes writing the configuration and removing the copy, not just the transfer.
  const copying = await duration(() => copyWithMbsync(server, user));
  await using watched = await openTestArchive();
  const downloadPause = await longestPause(async () => {
    // The count may jump past the limit between two polls, hence `>=`. Stopping the sync is
    // watched as well.
    const sync = await download(watched.archive, (downloaded) => downloaded >= WATCHED);
    await sync.stop();
  });

  await using test = await openTestArchive();
  const { archive } = test;
  let sync: MailArchiveSync | undefined;
  const downloading = await duration(async () => {
    // Waits for exactly 20,000; a mailbox filled with any other number would keep this loop from
    // ending as intended.
    sync = await download(archive, (downloaded) => downloaded === MESSAGES);
  });
  // The type checker can't follow the assignment inside the callback, so this check narrows the
  // type for the lines below.
  if (!sync) throw new Error('Nothing was downloaded');
  // Reaching the message count does not yet mean a whole copy. This wait lies outside the measured
  // time.
  while (!(await sync.status()).accounts.every(isWholeCopy)) await delay(50);
  await sync.stop();

  const view = createMailArchiveView({
    archive,
    sync,
    remoteMail: {} as MailAccess,
    loadPaused: async () => false,
    onChange() {},
  });
  const list = (query = '') =>
    view.listAcrossFolders(account, { source: 'stored', positions: new Map(), search: { query } });
  // Not timed, so that work done only on a first listing stays out of `page`.
  await list();
  const page = await duration(() => list());
  // Each search has a new query, so a result remembered for an earlier one can't shorten it.
  const search = await duration(() => list('нет такого'));
  const searchAgain = await duration(() => list('и такого нет'));
  const searchPause = await longestPause(() => list('снова ничего'));
  return [
    {
      name: `download of ${MESSAGES} messages into the archive, beside mbsync`,
      value: downloading,
      yardstick: copying,
      goal: copying,
    },
    { name: 'longest pause while messages are downloaded', value: downloadPause, goal: 50 },
    { name: `first pages of ${FOLDERS} archived folders`, value: page },
    { name: `search in the texts of ${MESSAGES} archived messages`, value: search },
    { name: 'the next search in them', value: searchAgain },
    { name: 'longest pause while texts are searched', value: searchPause, goal: 50 },
  ];
}

async function fillMailbox(server: Dovecot): Promise<void> {
  for (let folder = 0; folder < FOLDERS; folder += 1) {
    // Rounding both bounds down makes each folder begin where the previous one ended, so no letter
    // is skipped or repeated. Folder 0 gets letters 0 to 665, folder 1 gets 666 to 1332, and the
    // last ends at 19,999.
    const first = Math.floor((folder * MESSAGES) / FOLDERS);
    const end = Math.floor(((folder + 1) * MESSAGES) / FOLDERS);
    const letters = Array.from({ length: end - first }, (_, index) => letter(first + index));
    await server.addMessages(user.email, folder === 0 ? 'INBOX' : `Проекты ${folder}`, letters);
  }
}

/**
 * The index runs across all folders, which keeps sender, subject and Message-ID distinct although
 * the text repeats.
 */
function letter(index: number): { source: string } {
  const head = `From: Борис <b${index}@velmora.test>\r\nTo: ${user.email}\r\nSubject: Letter ${index}\r\nMessage-ID: <${index}@x>`;
  return { source: `${head}\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n${TEXT}` };
}

async function copyWithMbsync(
  { host, port, certificate }: Dovecot,
  { email, password }: MailUser,
): Promise<void> {
  const folder = temporaryFolder('mbsync');
  const mail = join(folder.path, 'mail');
  const certificates = join(folder.path, 'certificate.pem');
  const config = join(folder.path, 'config');
  await mkdir(mail);
  await writeFile(certificates, certificate.cert);
  await writeFile(config, mbsyncConfig({ host, port, email, password, certificates, mail }));
  const program = startOwned('mbsync', ['-q', '-c', config, 'all']);
  const [code] = await program.ended;
  // Removed before the exit code is checked, so a failed copy leaves no folder behind either.
  await folder.remove();
  if (code !== 0) throw new Error(`mbsync ended with ${code}: ${program.errors()}`);
}

/**
 * Blank lines end the sections of an mbsync configuration and must stay. `Sync Pull` copies from
 * the server only, `Create Near` adds missing local folders, and `CertificateFile` makes mbsync
 * accept the test server's certificate.
 */
const mbsyncConfig = (
  at: Record<'host' | 'email' | 'password' | 'certificates' | 'mail', string> & { port: number },
) => `
IMAPStore server
Host ${at.host}
Port ${at.port}
User ${at.email}
Pass ${at.password}
SSLType IMAPS
CertificateFile ${at.certificates}

MaildirStore local
Path ${at.mail}/
Inbox ${at.mail}/INBOX
SubFolders Verbatim

Channel all
Far :server:
Near :local:
Patterns *
Create Near
Sync Pull
SyncState *
`;
