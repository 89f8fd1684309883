import { Readable } from 'node:stream';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { openTestArchive, putLetter, type TestArchive } from '../../tests/test-archive.ts';
import { testMessage } from '../../tests/test-message.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import { createLocalArchive } from '../archive/local-archive.ts';
import type { ImapFolderState } from '../archive/store/archive-folder-state.ts';
import { copyMark } from '../archive/store/copy-mark.ts';
import { mailboxIdentity } from '../archive/store/mailbox-identity.ts';
import type { GmailArchiveSource } from '../gmail/archive-source.ts';
import type { ArchiveMailboxWindow, MailProvider } from '../mail/mail-provider.ts';
import { carryMailbox } from './carried-mailbox.ts';

const server = (host: string) => ({ host: `${host}.studio.example`, port: 993, secure: true });
const direct = (more = {}) =>
  validateAccount({
    ...{ id: 'a', provider: 'custom', email: 'anna@studio.example', password: 'пароль' },
    ...{ imap: server('imap'), smtp: server('smtp') },
    ...more,
  });
const managed = (more = {}) => {
  const link = { id: 'c1', ownerId: 'o', status: 'disconnected', revision: 1, ...more };
  const cloudConnection = { archiveMailboxId: mailboxIdentity(direct()), ...link };
  return validateAccount({ id: 'a', provider: 'custom', email: 'anna@studio.example', cloudConnection });
};

let imap: TestArchive;
let gmail: TestArchive;
beforeEach(async () => {
  imap = await openTestArchive();
  gmail = await openTestArchive({ orderByDate: true });
});
afterEach(async () => {
  await imap[Symbol.asyncDispose]();
  await gmail[Symbol.asyncDispose]();
});

/** The local archive after the first of these accounts has stored a letter and the others followed it. */
async function archiveAfter(accounts: [MailAccount, ...MailAccount[]], server: Partial<MailProvider> = {}) {
  const [first] = accounts;
  const mark = copyMark(first);
  await imap.archive.replaceFolders('a', [{ path: 'INBOX', name: 'INBOX', specialUse: null, ...mark }]);
  const state: ImapFolderState = {
    ...{ ...mark, uidValidity: '7', floorUid: 1, headUid: 1, backfillTo: 0, ready: true, failed: [] },
    ...{ auditTo: 0, auditAfter: Date.now() + 3_600_000 },
  };
  await imap.archive.setFolder('a', 'INBOX', state);
  await putLetter(imap.archive, testMessage(1));

  const profile = createProfileInMemory({ accounts: [first] });
  for (const account of accounts.slice(1)) {
    await profile.mutate((document) => {
      const [before] = document.accounts;
      document.accounts = [account];
      // Who only edits a mailbox that signs in here takes nothing over.
      if (before && (before.cloudConnection || account.cloudConnection)) {
        carryMailbox(document, before, account);
      }
    });
  }
  const away = async () => {
    throw new UserError('Сервер недоступен.', { code: 'ECONNREFUSED' });
  };
  return createLocalArchive({
    load: profile.load,
    current: () => undefined,
    archive: imap.archive,
    gmailArchive: gmail.archive,
    gmail: {} as GmailArchiveSource,
    remoteMail: new Proxy({} as MailProvider, { get: (_, name: keyof MailProvider) => server[name] ?? away }),
    archiveChanged() {},
  });
}

const letter = { subject: 'Письмо 1', preview: 'Здравствуйте!', methodEpoch: undefined };
test.each<{ who: string; accounts: [MailAccount, ...MailAccount[]]; listed: unknown }>([
  { who: 'its own password opens it again', accounts: [managed(), direct()], listed: [letter] },
  {
    who: 'the service had changed its way to sign in',
    accounts: [managed({ methodEpoch: 2 }), direct()],
    listed: [letter],
  },
  {
    who: 'it is handed over, taken back and connected anew',
    accounts: [managed(), direct(), managed({ id: 'c2', methodEpoch: 1 })],
    listed: [{ ...letter, methodEpoch: 1 }],
  },
  {
    who: 'somebody else at the same server has this address now',
    accounts: [managed(), direct({ username: 'boris' })],
    listed: undefined,
  },
  {
    who: 'its address has moved to another server',
    accounts: [managed(), direct({ imap: server('new') })],
    listed: undefined,
  },
  {
    who: 'the login is changed to that of somebody else',
    accounts: [managed(), direct(), direct({ username: 'boris' })],
    listed: undefined,
  },
])('stored letters of a mailbox when $who', async ({ accounts, listed }) => {
  const { mail } = await archiveAfter(accounts);
  const options = { folder: 'INBOX', stable: true, preferLive: true };
  const page = await mail.listMessages(accounts.at(-1) ?? direct(), options).catch(() => undefined);
  const shown = page?.messages.map(({ subject, preview, methodEpoch }) => ({
    subject,
    preview,
    methodEpoch,
  }));
  expect(shown).toEqual(listed);
});

test('only what has arrived since is downloaded when its own password opens a mailbox again', async () => {
  const letters = [1, 2].map((uid) => ({
    ...testMessage(uid),
    flags: [],
    references: [],
    inReplyTo: '',
    size: 9,
  }));
  const downloaded: number[] = [];
  const listed = async (first: number, last: number) =>
    letters.filter(({ uid }) => uid >= first && uid <= last);
  const window: ArchiveMailboxWindow = {
    ...{ uidValidity: '7', headUid: 2, list: listed, listFlags: listed },
    bounds: async () => ({ first: 1, last: 2 }),
    nearestUid: async () => 0,
    async download(uid, consume) {
      downloaded.push(uid);
      return consume(Readable.from([Buffer.from('Subject: 2')]), 10);
    },
  };
  const { sync } = await archiveAfter([managed(), direct()], {
    listFolders: async () => [{ path: 'INBOX', name: 'INBOX', specialUse: null }],
    withArchiveMailbox: async (_account, _path, operation) => operation(window),
  });
  sync.start();
  await vi.waitUntil(async () => (await imap.archive.count('a')) === 2);
  await sync.stop();
  expect(downloaded).toEqual([2]);
  const present = copyMark(direct());
  expect(await imap.archive.getFolder('a', 'INBOX')).toMatchObject(present);
  expect(await imap.archive.getFolders('a')).toMatchObject([present]);
});
