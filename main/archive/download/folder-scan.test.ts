import { expect, test } from 'vitest';
import { startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { openTestArchive } from '../../../tests/test-archive.ts';
import { createMailService } from '../../mail/mail-service.ts';
import { SUMMARY_ITEMS } from '../../mail/message-summary.ts';
import type { ImapFolderState } from '../store/archive-folder-state.ts';
import { scanFolder } from './folder-scan.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
/** More than are looked at each time where the server doesn't tell what has changed. */
const LETTERS = 600;
const path = 'INBOX';

test.each([
  { server: 'counts its changes', without: [], oldMark: true },
  { server: "doesn't", without: ['CONDSTORE', 'QRESYNC'] as const, oldMark: false },
])(
  'a whole copy follows old letters too, and takes no headers again, where the server $server',
  async ({ without, oldMark }) => {
    await using server = await startDovecot({ users: [user], without });
    const letter = (_: unknown, index: number) => ({ source: `Subject: ${index + 1}\r\n\r\nТекст\r\n` });
    await server.addMessages(user.email, path, Array.from({ length: LETTERS }, letter));
    await using stored = await openTestArchive();
    const { archive } = stored;
    const account = testAccount(user, server);
    const mail = createMailService();
    const scan = async () => {
      const { signal } = new AbortController();
      const quiet = () => {};
      const wishes = { retriesFailures: false, wanted: [], myTurn: async () => {} };
      const told = { onChange: quiet, onForeignCopy: quiet, onFetched: quiet };
      while (await scanFolder({ archive, mail, account, path, signal, ...wishes, ...told }));
      return (await archive.getFolder(account.id, path)) as ImapFolderState;
    };
    const state = await scan();
    const copyOf = (uid: number) => archive.get({ accountId: account.id, folder: path, uid, ...state });
    expect(await archive.count(account.id)).toBe(LETTERS);

    const other = createMailService();
    await other.updateFlags(account, { folder: path, uid: 1, read: true });
    await other.updateFlags(account, { folder: path, uid: LETTERS, read: true });
    const latest = await scan();
    expect((await copyOf(LETTERS))?.read).toBe(true);
    expect((await copyOf(1))?.read).toBe(oldMark);

    await other.batchMessages(account, { folder: path, uids: [2], action: 'trash' });
    await archive.remove({ accountId: account.id, folder: path, uid: 3, uidValidity: state.uidValidity });
    // An hour later.
    await archive.setFolder(account.id, path, { ...latest, auditAfter: 0 } as ImapFolderState);
    await scan();
    expect((await copyOf(1))?.read).toBe(true);
    expect(await copyOf(2)).toBeNull();
    expect((await copyOf(3))?.subject).toBe('3');

    await mail.testConnection(account).catch(() => {});
    const headers = (LETTERS + 1) * SUMMARY_ITEMS.headers.length;
    await expect.poll(() => server.log()).toContain(`hdr_count=${headers} `);
  },
);
