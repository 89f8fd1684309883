import type { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { PasswordAccount } from '../../../shared/accounts/account.ts';
import { type Dovecot, startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { type Script, startScriptedImap } from '../../../tests/mail-servers/scripted-imap.ts';
import { testAccount } from '../../../tests/test-account.ts';
import type { ArchiveMailboxWindow, ArchiveSummary } from '../access/mail-access.ts';
import { batchMessages } from '../change/mail-change.ts';
import { mailServiceContext } from '../service/mail-service-context.ts';
import { withArchiveMailbox } from './mail-archive-window.ts';
import { withRawMessages } from './mail-read.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const context = mailServiceContext();
let server: Dovecot;
let account: PasswordAccount;

beforeAll(async () => {
  server = await startDovecot({ users: [user] });
  account = testAccount(user, server);
});
afterAll(() => server.close());

const letter = (text: string) => ({
  source: `Subject: ${text}\r\nMessage-ID: <${text}@x>\r\nReferences: <root@x>\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n${text}\r\n`,
});
const pass = <Result>(folder: string, work: (window: ArchiveMailboxWindow) => Promise<Result>) =>
  withArchiveMailbox(context, account, folder, work);

test('a pass reads every message of a folder, its flags and its source', async () => {
  const big = letter(`Длинное ${'x'.repeat(200_000)}`);
  await server.addMessages(user.email, 'Archive', [letter('one'), { ...letter('two'), read: true }, big]);
  await pass('Archive', async (window) => {
    expect(window.headUid).toBe(3);
    expect(await window.bounds()).toEqual({ first: 1, last: 3 });
    const summaries = await window.list(1, 512, { splitFetch: true });
    expect(summaries[0]).toMatchObject({
      uid: 1,
      messageId: '<one@x>',
      references: ['<root@x>'],
      preview: '',
    });
    expect(await window.listFlags(2, 3)).toEqual([
      { uid: 2, flags: expect.arrayContaining(['\\Seen']), read: true, starred: false },
      { uid: 3, flags: expect.any(Array), read: false, starred: false },
    ]);
    const summary = summaries[2] as (typeof summaries)[number];
    const source = await window.download(3, (stream) => buffer(stream), { summary });
    expect(source.toString()).toBe(big.source);
    expect(summary.preview).toMatch(/^Длинное x{232}$/);
  });
});

test('small messages are fetched together, and the next pass uses the same connection', async () => {
  await server.addMessages(user.email, 'Small', [
    letter('one'),
    letter(`two ${'x'.repeat(70_000)}`),
    letter('three'),
  ]);
  await server.addMessages(user.email, 'Another', [letter('four')]);
  let signIns = 0;
  const counting = mailServiceContext({
    createImap(...args) {
      signIns += 1;
      return context.createImap(...args);
    },
  });
  const small = await withArchiveMailbox(counting, account, 'Small', async ({ list, fetchSmall }) => {
    const sources = (await fetchSmall?.(await list(1, 3))) ?? new Map<number, Buffer>();
    return [...sources].map(([uid, source]) => ({ uid, source: source.toString() }));
  });
  expect(small).toEqual([
    { uid: 1, ...letter('one') },
    { uid: 3, ...letter('three') },
  ]);
  expect(await withArchiveMailbox(counting, account, 'Another', async ({ headUid }) => headUid)).toBe(1);
  expect(signIns).toBe(1);

  await server.stop();
  await server.start();
  expect(await withArchiveMailbox(counting, account, 'Small', async ({ headUid }) => headUid)).toBe(3);
  expect(signIns).toBe(2);
});

test('gaps between UIDs are skipped in both directions', async () => {
  await server.addMessages(
    user.email,
    'Gaps',
    Array.from({ length: 40 }, (_, index) => letter(`${index}`)),
  );
  const gone = Array.from({ length: 40 }, (_, index) => index + 1).filter(
    (uid) => ![10, 20, 40].includes(uid),
  );
  await batchMessages(context, account, { folder: 'Gaps', uids: gone, action: 'trash' });
  await pass('Gaps', async (window) => {
    expect(await window.nearestUid(21, 39, true)).toBe(0);
    expect(await window.nearestUid(11, 600, true)).toBe(40);
    expect(await window.nearestUid(11, 600, false)).toBe(20);
  });
});

test('mail that arrives or disappears during a pass is not mixed up with the messages of the pass', async () => {
  await server.addMessages(user.email, 'Busy', [letter('one'), letter('two')]);
  await pass('Busy', async (window) => {
    await server.addMessages(user.email, 'Busy', [letter('new')]);
    await batchMessages(context, account, { folder: 'Busy', uids: [1], action: 'trash' });
    const read = (uid: number) => window.download(uid, (stream) => buffer(stream));
    await expect(read(3)).rejects.toMatchObject({ code: 'STALE_MAILBOX' });
    await expect(read(1)).rejects.toMatchObject({ code: 'NOT_FOUND' });
    expect(await window.list(3, 9)).toEqual([]);
    await expect(window.list(1, 513)).rejects.toMatchObject({ message: 'Некорректный диапазон архива.' });
  });
});

test('raw letters are read one at a time, and only from the folder they were listed in', async () => {
  await server.addMessages(user.email, 'Raw', [letter('one'), letter('two')]);
  const uidValidity = await pass('Raw', async (window) => window.uidValidity);
  const read: string[] = [];
  const readRaw = (epoch: string) => {
    const refs = [2, 1].map((uid) => ({ accountId: account.id, folder: 'Raw', uid, uidValidity: epoch }));
    return withRawMessages(context, account, refs, async (source) => {
      read.push((await buffer(source)).toString());
    });
  };
  await readRaw(uidValidity);
  expect(read).toEqual([letter('two').source, letter('one').source]);
  await expect(readRaw('1')).rejects.toMatchObject({ code: 'STALE_MAILBOX' });
});

describe('a server with incomplete answers', () => {
  const opened = '* 2 EXISTS\n* OK [UIDVALIDITY 7] ok\n* OK [UIDNEXT 9] ok\n$ OK';
  const on = async <Result>(script: Script, work: (window: ArchiveMailboxWindow) => Promise<Result>) => {
    await using scripted = await startScriptedImap({ EXAMINE: opened, ...script });
    return await withArchiveMailbox(context, testAccount(user, scripted), 'INBOX', work);
  };

  test('without a next UID, the pass ends at the last message', async () => {
    const script = {
      EXAMINE: '* 2 EXISTS\n* OK [UIDVALIDITY 7] ok\n$ OK',
      'FETCH 2': '* 2 FETCH (UID 8)\n$ OK',
    };
    expect(await on(script, async ({ headUid }) => headUid)).toBe(8);
  });

  test.each<{
    what: string;
    script: Script;
    work: (window: ArchiveMailboxWindow) => Promise<unknown>;
    code: string;
  }>([
    {
      what: 'the version of the folder',
      script: { EXAMINE: '* 2 EXISTS\n$ OK' },
      work: async () => {},
      code: 'ARCHIVE_UIDVALIDITY',
    },
    {
      what: 'flags',
      script: { 'UID FETCH': '* 1 FETCH (UID 5 RFC822.SIZE 10)\n$ OK' },
      work: (window) => window.list(1, 9),
      code: 'ARCHIVE_FETCH_INCOMPLETE',
    },
    {
      what: 'the end of a message',
      script: { 'UID FETCH': '* 1 FETCH (UID 5 RFC822.SIZE 10 BODY[]<0> "short")\n$ OK' },
      work: (window) => window.download(5, (stream) => buffer(stream)),
      code: 'ARCHIVE_FETCH_INCOMPLETE',
    },
  ])('an answer without $what is reported as incomplete', async ({ script, work, code }) => {
    await expect(on(script, work)).rejects.toMatchObject({ code });
  });

  test.each([10, 3, 0])('a letter with a wrong size of %i bytes is still read', async (size) => {
    const header = 'BODY[HEADER.FIELDS (SUBJECT)] "Subject: 5"';
    const row = `* 1 FETCH (UID 5 FLAGS () RFC822.SIZE ${size} ${header} BODY[]<0> "short")\n$ OK`;
    await on({ 'UID FETCH': row }, async ({ list, download, fetchSmall }) => {
      const [summary] = (await list(5, 5)) as [ArchiveSummary];
      const read = (source: Readable, length: number) =>
        buffer(source).then((content) => [`${content}`, length]);
      expect(await download(5, read, { canRepeat: true, summary })).toEqual(['short', 5]);
      expect(await fetchSmall?.([summary])).toEqual(new Map(size ? [[5, Buffer.from('short')]] : []));
    });
  });

  test('a letter that ends the connection when it is listed is not requested again', async () => {
    let lost = 0;
    const answer = (command: string) => {
      if (!command.includes('BODY')) return '* 1 FETCH (UID 5 FLAGS ())\n$ OK';
      lost += 1;
      return 'drop';
    };
    await on({ 'UID FETCH': answer }, async ({ list, download }) => {
      const [summary] = (await list(5, 5)) as [ArchiveSummary];
      const before = lost;
      const downloading = download(5, buffer, { canRepeat: true, summary });
      await expect(downloading).rejects.toMatchObject({ code: 'ARCHIVE_FETCH_INCOMPLETE' });
      expect(lost).toBe(before);
    });
  });
});
