/*
 * Runs the folder download against a real Dovecot server and checks what the local archive
 * contains afterwards. Each scan lists the folders, calls `scanFolder` until it stops answering
 * 'more' and then reads the folder state back from the archive. That stored state links one scan
 * to the next, so a test makes an hour pass by writing `auditAfter: 0` into it. Changes are made
 * behind the copy's back, on the server or directly in the archive, and a later scan has to find
 * them.
 */
import { expect, test } from 'vitest';
import { openTestArchive } from '../../../tests/archive/test-archive.ts';
import { startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { testAccount } from '../../../tests/test-account.ts';
import type { ListedFolder, MailAccess } from '../../mail/access/mail-access.ts';
import { createImapClient } from '../../mail/imap/create-imap-client.ts';
import { createMailService } from '../../mail/service/mail-service.ts';
import type { ImapFolderState } from '../store/archive-folder-state.ts';
import { scanFolder } from './folder-scan.ts';
import type { FolderStep } from './folder-step.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
/**
 * Connections to two faulty servers: one always reports the same change counter (MODSEQ), the other has a counter but
 * rejects requests for the changes.
 */
const standingStill: typeof createImapClient = (...settings) => {
  const client = createImapClient(...settings);
  // A getter, because the client's mailbox changes while it is in use. Without an open mailbox the
  // falsy value passes through unchanged.
  const counting = { get: () => client.mailbox && { ...client.mailbox, highestModseq: '1' } };
  return Object.create(client, { mailbox: counting });
};
const refusing: typeof createImapClient = (...settings) => {
  const client = createImapClient(...settings);
  // Only requests with `changedSince` fail. The others go to the real client's own `fetch`, so
  // letters and flags can still be read.
  const fetch: typeof client.fetch = async (uids, items) =>
    items.changedSince ? Promise.reject(new Error('Unknown command')) : client.fetch(uids, items);
  return Object.create(client, { fetch: { value: fetch } });
};
/** More than one comparison of flags covers when the server reports no changes. */
const LETTERS = 600;
const path = 'INBOX';

type Copy = Pick<FolderStep, 'archive' | 'account' | 'wasTouched'> & { mail: MailAccess };

/** Updates the copy from the server until nothing is left to do, like the download does once a minute. */
async function scanToEnd({ mail, account, archive, ...copy }: Copy) {
  // Read again for each scan, because the folder's version is what tells the step about the
  // server's present state. All steps of one scan share this version.
  const folders: ListedFolder[] = await mail.listFolders(account);
  const listed = folders.find((folder) => folder.path === path)?.version;
  const { signal } = new AbortController();
  const quiet = () => {};
  // The signal is never aborted and `myTurn` resolves at once, so nothing interrupts or delays a
  // step.
  const requests = { closing: signal, retriesFailures: false, wanted: [], myTurn: async () => {} };
  const callbacks = { onChange: quiet, onForeignCopy: quiet };
  const step = { archive, mail, account, path, signal, listed, ...requests, ...callbacks, ...copy };
  let end = await scanFolder(step);
  while (end === 'more') end = await scanFolder(step);
  return { end, state: (await archive.getFolder(account.id, path)) as ImapFolderState };
}

// `newMark` and `oldMark` tell whether an ordinary scan notices a flag changed on the newest and
// on the oldest letter. Where the changes can't be asked for, letter 600 is still compared but
// letter 1 has to wait for the hourly comparison. `staysClosed` means that a scan without news
// doesn't open the folder at all.
test.each([
  { server: 'counts its changes', without: [], newMark: true, oldMark: true, staysClosed: true },
  { server: "doesn't", without: ['CONDSTORE', 'QRESYNC'] as const, newMark: true, oldMark: false },
  {
    server: 'counts them wrongly',
    without: [],
    newMark: false,
    oldMark: false,
    createImap: standingStill,
  },
  { server: 'names none of them', without: [], newMark: true, oldMark: false, createImap: refusing },
])(
  'a complete copy also updates old letters without loading headers again, if the server $server',
  async ({ without, newMark, oldMark, staysClosed = false, ...counting }) => {
    await using server = await startDovecot({ users: [user], without });
    // In the empty folder, UIDs count from 1, so each subject equals the UID of its letter.
    const letter = (_: unknown, index: number) => ({ source: `Subject: ${index + 1}\r\n\r\nТекст\r\n` });
    await server.addMessages(user.email, path, Array.from({ length: LETTERS }, letter));
    await using stored = await openTestArchive();
    const { archive } = stored;
    const account = testAccount(user, server);
    const mail = createMailService(counting);
    let openings = 0;
    const withArchiveMailbox: typeof mail.withArchiveMailbox = (...folder) => {
      openings += 1;
      return mail.withArchiveMailbox(...folder);
    };
    let end: string | undefined;
    const scan = async (wasTouched = false) => {
      // Reset here, so that the number covers the last scan only.
      openings = 0;
      const scanned = await scanToEnd({
        archive,
        mail: { ...mail, withArchiveMailbox },
        account,
        wasTouched,
      });
      end = scanned.end;
      return scanned.state;
    };
    const state = await scan();
    const copyOf = (uid: number) => archive.get({ accountId: account.id, folder: path, uid, ...state });
    expect(await archive.count(account.id)).toBe(LETTERS);

    // A separate service with the normal client acts as another mail program. Its openings aren't
    // counted.
    const other = createMailService();
    await other.updateFlags(account, { folder: path, uid: 1, read: true });
    await other.updateFlags(account, { folder: path, uid: LETTERS, read: true });
    const latest = await scan();
    expect((await copyOf(LETTERS))?.read).toBe(newMark);
    expect((await copyOf(1))?.read).toBe(oldMark);
    await scan();
    expect(openings).toBe(staysClosed ? 0 : 1);
    await other.updateFlags(account, { folder: path, uid: LETTERS, starred: true });
    await scan();
    expect((await copyOf(LETTERS))?.starred).toBe(newMark);
    // One hour passes.
    await archive.setFolder(account.id, path, { ...latest, auditAfter: 0 } as ImapFolderState);
    // The hourly comparison covers the whole folder, so both flags must arrive whatever the server
    // reports.
    const looked = await scan();
    expect((await copyOf(LETTERS))?.read).toBe(true);
    expect((await copyOf(1))?.read).toBe(true);

    // A late answer has restored an old flag, and the server has no new changes.
    await archive.patch({ accountId: account.id, folder: path, uid: 1, ...state }, { read: false });
    await archive.setFolder(account.id, path, { ...looked, auditAfter: 0 } as ImapFolderState);
    // `wasTouched` has to bring about the comparison here.
    await scan(true);
    expect((await copyOf(1))?.read).toBe(true);

    // Letter 2 is now missing on the server only and letter 3 in the archive only. One scan has to
    // delete the first and download the second again.
    await other.batchMessages(account, { folder: path, uids: [2], action: 'trash' });
    await archive.remove({ accountId: account.id, folder: path, uid: 3, uidValidity: state.uidValidity });
    // Another hour passes.
    await archive.setFolder(account.id, path, { ...looked, auditAfter: 0 } as ImapFolderState);
    await scan();
    expect(await copyOf(2)).toBeNull();
    expect((await copyOf(3))?.subject).toBe('3');

    const now = await scan();
    // The retry is a minute away, so this letter isn't due during the next scan.
    const failed = [{ uid: 4, retryAt: Date.now() + 60_000 }];
    await archive.setFolder(account.id, path, { ...now, failed });
    await scan();
    // The folder needn't be opened yet, but the next step comes soon, to retry the message.
    expect({ openings, end }).toEqual({ openings: staysClosed ? 0 : 1, end: 'done' });

    await mail.testConnection(account).catch(() => {});
    // Skips counts below 100. Until a matching line is logged the result is NaN, which is not less
    // than anything, so the polling goes on.
    const headersRead = async () => Number(/hdr_count=(\d{3,}) /.exec(await server.log())?.[1]);
    // Each opening compares the newest letter.
    await expect.poll(headersRead).toBeLessThan(1.5 * LETTERS);
  },
);

test('a letter deleted elsewhere soon after its arrival is deleted here, even while others arrive', async () => {
  await using server = await startDovecot({ users: [user] });
  await using stored = await openTestArchive();
  const { archive } = stored;
  const account = testAccount(user, server);
  const mail = createMailService();
  for (const uid of [1, 2, 3, 4]) {
    // Letter 3 is already stored when it is deleted, and letter 4 arrives before the next scan.
    // The folder holds three letters before and after, so their number alone doesn't reveal the
    // change.
    if (uid === 4) await mail.batchMessages(account, { folder: path, uids: [3], action: 'trash' });
    await server.addMessages(user.email, path, [{ source: `Subject: ${uid}\r\n\r\nТекст\r\n` }]);
    await scanToEnd({ archive, mail, account });
  }
  const { uidValidity } = (await scanToEnd({ archive, mail, account })).state;
  const { messages } = await archive.listPage(account.id, path, uidValidity);
  expect(messages.map(({ subject }) => subject)).toEqual(['4', '2', '1']);
});

test('a letter that got the number of a lost one is stored within an hour after a server was restored', async () => {
  await using server = await startDovecot({ users: [user] });
  await using stored = await openTestArchive();
  const { archive } = stored;
  const account = testAccount(user, server);
  // Each scan gets a new service, so none continues with the one used before the restore.
  const scan = () => scanToEnd({ archive, mail: createMailService(), account });
  const arrive = async (...names: string[]) => {
    const letters = names.map((name) => ({ source: `Subject: ${name}\r\nMessage-ID: <${name}@x>\r\n\r\n` }));
    await server.addMessages(user.email, path, letters);
    return (await scan()).state;
  };
  await arrive('kept');
  // The backup contains only 'kept' with UID 1. The lost letters get UIDs 2 and 3, and after the
  // restore the new ones get the same two again.
  await server.backUp(user.email);
  const { headUid, uidValidity } = await arrive('lost-1', 'lost-2');
  await server.restore(user.email);
  const state = await arrive('new-1', 'new-2');
  // Confirms the difficult case: the highest UID and the UIDVALIDITY are the same as before the
  // restore, so they don't show that the letters differ.
  expect(state).toMatchObject({ headUid, uidValidity });

  await archive.setFolder(account.id, path, { ...state, auditAfter: 0 } as ImapFolderState);
  await scan();
  const { messages } = await archive.listPage(account.id, path, uidValidity);
  expect(messages.map(({ subject }) => subject)).toEqual(['new-2', 'new-1', 'kept']);
});
