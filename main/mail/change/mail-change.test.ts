import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { PasswordAccount } from '../../../shared/accounts/account.ts';
import { type Dovecot, startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { startScriptedImap } from '../../../tests/mail-servers/scripted-imap.ts';
import { testAccount } from '../../../tests/test-account.ts';
import type { BatchInput, Copying, MessagePage } from '../access/mail-access.ts';
import { createImapClient } from '../imap/create-imap-client.ts';
import { ImapFailure } from '../imap/imap-failure.ts';
import { listMessages } from '../list/mail-list.ts';
import { withClient } from '../service/mail-connection.ts';
import { mailServiceContext } from '../service/mail-service-context.ts';
import { batchMessages, updateFlags } from './mail-change.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const context = mailServiceContext();
let server: Dovecot;
let account: PasswordAccount;
let folder: string;
let folders = 0;

beforeAll(async () => {
  server = await startDovecot({ users: [user] });
  account = testAccount(user, server);
});
afterAll(() => server.close());
beforeEach(async () => {
  folders += 1;
  folder = `Папка ${folders}`;
  const letter = (name: string) => ({ source: `Subject: ${name}\r\n\r\n` });
  await server.addMessages(user.email, folder, ['a', 'b', 'c'].map(letter));
});

async function contents(path = folder) {
  const options = { folder: path, exactFolder: true, headersOnly: true };
  const { messages } = (await listMessages(context, account, options)) as MessagePage;
  return messages.map(
    ({ subject, read, starred }) => `${subject}${read ? ' read' : ''}${starred ? ' starred' : ''}`,
  );
}
async function epoch(path = folder) {
  const page = (await listMessages(context, account, {
    folder: path,
    exactFolder: true,
  })) as MessagePage;
  return page.messages[0]?.uidValidity ?? '';
}
const batch = (input: Partial<BatchInput>) =>
  batchMessages(context, account, { folder, uids: [1, 2], action: 'read', ...input });

test('flags of one message are set and removed, and a missing message is reported', async () => {
  const change = (uid: number, read: boolean, starred?: boolean) =>
    updateFlags(context, account, { folder, uid, read, ...(starred !== undefined && { starred }) });
  await change(1, true, true);
  expect(await contents()).toEqual(['c', 'b', 'a read starred']);
  await change(1, false);
  expect(await contents()).toEqual(['c', 'b', 'a starred']);
  await expect(change(9, true)).rejects.toMatchObject({ code: 'NOT_FOUND', message: 'Письмо не найдено' });
});

test('a bulk change applies to existing messages and reports missing ones', async () => {
  const uidValidity = await epoch();
  const answer = await batch({ uids: [3, 9, 1], uidValidity });
  expect(answer).toEqual({ applied: [3, 1], missing: [9], moved: false, undo: [], changes: { read: true } });
  expect(await batch({ uids: [9], action: 'star' })).toEqual({ applied: [], moved: false, undo: [] });
  expect(await contents()).toEqual(['c read', 'b', 'a read']);
});

test('a bulk move can be undone', async () => {
  const { destination, undo } = await batch({ action: 'archive' });
  expect(destination).toBe('Архив');
  expect(await contents()).toEqual(['c']);
  expect(await contents('Архив')).toEqual(['b', 'a']);

  for (const { uid, sourceUid, ...back } of undo) await batch({ ...back, uids: [uid], action: 'move' });
  expect(await contents()).toEqual(['b', 'a', 'c']);
  expect(await contents('Архив')).toEqual([]);
});

test('a move into the folder itself changes nothing', async () => {
  expect(await batch({ action: 'move', destination: folder })).toEqual({
    applied: [1, 2],
    moved: false,
    undo: [],
  });
  expect(await batch({ folder: 'INBOX', action: 'move', destination: 'inbox' })).toMatchObject({
    moved: false,
  });
});

describe('nothing moves', () => {
  test.each<{ when: string; input: Partial<BatchInput>; failure: object }>([
    {
      when: 'into a folder that does not exist',
      input: { action: 'move', destination: 'Нет такой' },
      failure: { code: 'FOLDER_MISSING' },
    },
    {
      when: 'when the UIDs belong to an older numbering',
      input: { action: 'trash', uidValidity: '1' },
      failure: { code: 'STALE_MAILBOX', message: 'Папка обновилась на сервере. Обновите список писем.' },
    },
  ])('$when', async ({ input, failure }) => {
    await expect(batch(input)).rejects.toMatchObject(failure);
    expect(await contents()).toEqual(['c', 'b', 'a']);
  });

  test('into a missing folder on a server without MOVE', async () => {
    await using plain = await startDovecot({ users: [user], without: ['MOVE'] });
    await plain.addMessages(user.email, 'INBOX', [{ source: 'Subject: a\r\n\r\n' }]);
    const input = { folder: 'INBOX', uids: [1], destination: 'Нет такой', noteCopying: async () => {} };
    const moved = batchMessages(context, testAccount(user, plain), { ...input, action: 'move' });
    await expect(moved).rejects.toMatchObject({ code: 'FOLDER_MISSING' });
  });

  test('on a server that could only empty the whole folder', async () => {
    await using plain = await startDovecot({ users: [user], without: ['MOVE', 'UIDPLUS'] });
    await plain.addMessages(user.email, 'INBOX', [{ source: 'Subject: a\r\n\r\n' }]);
    const there = testAccount(user, plain);
    const moved = batchMessages(context, there, { folder: 'INBOX', uids: [1], action: 'trash' });
    await expect(moved).rejects.toMatchObject({ code: 'MOVE_UNSUPPORTED' });
  });
});

test('a repeated move copies only letters that the interrupted attempt has not copied', async () => {
  await using plain = await startDovecot({ users: [user], without: ['MOVE'] });
  const receivedAt = new Date('2026-03-02T10:00:00Z');
  const letter = (name: string, text = 'Текст') => ({
    source: `Message-ID: <${name}@x>\r\nSubject: ${name}\r\n\r\n${text}`,
    receivedAt,
  });
  const nameless = { source: 'Subject: nameless\r\n\r\nТекст', receivedAt };
  const dated = {
    source: 'Date: Mon, 02 Mar 2026 10:00:00 +0000\r\nSubject: dated\r\n\r\nТекст',
    receivedAt,
  };
  const names = ['new', 'copied', 'copied', 'other text', 'other time', 'on purpose'];
  await plain.addMessages(user.email, 'INBOX', [...names.map((name) => letter(name)), nameless, dated]);
  const otherTime = { ...letter('other time'), receivedAt: new Date('2026-03-02T10:00:01Z') };
  const copies = [
    letter('on purpose'),
    letter('copied'),
    letter('other text', 'Другой'),
    otherTime,
    nameless,
    dated,
  ];
  await plain.addMessages(user.email, 'Other', copies);

  const there = testAccount(user, plain);
  const other = { folder: 'Other', exactFolder: true };
  const { messages } = (await listMessages(context, there, other)) as MessagePage;
  // The first letter there was copied before the move began.
  const copying = { last: 8, uid: 2, uidValidity: messages[0]?.uidValidity ?? '' };
  const uids = [1, 2, 3, 4, 5, 6, 7, 8];
  const move = { folder: 'INBOX', uids, action: 'move', destination: 'Other', copying } as const;
  const { undo } = await batchMessages(context, there, move);
  expect(undo.length).toBe(8);
  const subjects = async (path: string) => {
    const options = { folder: path, exactFolder: true, headersOnly: true };
    const { messages } = (await listMessages(context, there, options)) as MessagePage;
    return messages.map(({ subject }) => subject).toSorted();
  };
  expect(await subjects('INBOX')).toEqual([]);
  const twice = ['copied', 'nameless', 'other text', 'dated', 'on purpose'].flatMap((name) => [name, name]);
  expect(await subjects('Other')).toEqual([...twice, 'new', 'other time'].toSorted());
});

test('letters moved by two computers at once are not duplicated', async () => {
  await using plain = await startDovecot({ users: [user], without: ['MOVE'] });
  const there = testAccount(user, plain);
  const uids = Array.from({ length: 40 }, (_, index) => index + 1);
  const text = 'Текст '.repeat(1_000);
  const letters = uids.map((uid) => ({ source: `Message-ID: <${uid}@x>\r\nSubject: ${uid}\r\n\r\n${text}` }));
  await plain.addMessages(user.email, 'INBOX', letters);
  await plain.addMessages(user.email, 'Other', [{ source: 'Subject: old\r\n\r\n' }]);
  const move = { folder: 'INBOX', uids, action: 'move', destination: 'Other', othersDoIt: true } as const;
  await Promise.allSettled([context, mailServiceContext()].map((one) => batchMessages(one, there, move)));
  const options = { folder: 'Other', exactFolder: true, headersOnly: true, limit: 100 };
  const { messages } = (await listMessages(context, there, options)) as MessagePage;
  expect(messages.map(({ subject }) => subject).toSorted()).toEqual([...uids.map(String), 'old'].toSorted());
});

test.each([
  { portion: 1, others: 11 },
  { portion: 2, others: 10 },
])('a move interrupted in portion $portion duplicates no letters of another computer', async (row) => {
  await using plain = await startDovecot({ users: [user], without: ['MOVE'] });
  const there = testAccount(user, plain);
  const uids = Array.from({ length: 11 }, (_, index) => index + 1);
  const letters = uids.map((uid) => ({ source: `Message-ID: <${uid}@x>\r\nSubject: ${uid}\r\n\r\n` }));
  await plain.addMessages(user.email, 'INBOX', letters);
  await plain.createFolder(user.email, 'Other');
  const subjects = async () => {
    const options = { folder: 'Other', exactFolder: true, headersOnly: true };
    const { messages } = (await listMessages(context, there, options)) as MessagePage;
    return messages.map(({ subject }) => Number(subject)).toSorted((a, b) => a - b);
  };
  let portions = 0;
  const createImap: typeof createImapClient = (...settings) => {
    const client = createImapClient(...settings);
    const move: typeof client.move = async (...portion) => {
      portions += 1;
      if (portions === 1) {
        await plain.addMessages(user.email, 'Other', letters.slice(0, row.others));
        await subjects();
      }
      if (portions === row.portion) throw new ImapFailure('', { code: 'NoConnection' });
      return client.move(...portion);
    };
    return Object.create(client, { move: { value: move } });
  };
  let copying: Copying | undefined;
  const attempt = () =>
    batchMessages(mailServiceContext({ createImap }), there, {
      ...{ folder: 'INBOX', uids, action: 'move', destination: 'Other', othersDoIt: true },
      ...(copying && { copying }),
      noteCopying: async (now) => {
        copying = now;
      },
    });
  await expect(attempt()).rejects.toThrow();
  await attempt();
  expect(await subjects()).toEqual(uids);
});

test.each([
  { place: 'there', there: '\\Deleted', here: '\\Seen', left: ['moved read', 'moved'] },
  { place: 'here', there: '\\Seen', here: '\\Deleted', left: ['moved read'] },
])('of two equal letters, the one marked for deletion $place gives way', async ({ there, here, left }) => {
  const letter = { source: 'Subject: moved\r\nMessage-ID: <a@x>\r\n\r\n', receivedAt: new Date(0) };
  const destination = `${folder}, новая`;
  for (const path of [folder, destination]) await server.addMessages(user.email, path, [letter]);
  await withClient(context, account, async (client) => {
    await client.openMailbox(destination);
    await client.addFlags([1], [there]);
    await client.openMailbox(folder);
    await client.addFlags([4], [here]);
  });
  await batch({ uids: [4], action: 'move', destination, othersDoIt: true });
  expect(await contents(destination)).toEqual(left);
});

test('a message moves to the folder with the role, once', async () => {
  const spam = () => batch({ uids: [2], action: 'spam' });
  expect(await spam()).toMatchObject({ applied: [2], moved: true, destination: 'Спам' });
  expect(await contents('Спам')).toEqual(['b']);
  expect(await spam()).toEqual({ applied: [], moved: false, undo: [] });
});

describe("the server's answer to a change", () => {
  const changeOn = async (script: Record<string, string>, action: BatchInput['action']) => {
    const row = '* 1 FETCH (UID 1)\n$ OK';
    await using scripted = await startScriptedImap({ 'UID FETCH': row, ...script });
    const input: BatchInput = { folder: 'INBOX', uids: [1], action, destination: 'Other' };
    return await batchMessages(context, testAccount(user, scripted), input);
  };

  test('a refused change is not retried', async () => {
    await expect(changeOn({ 'UID STORE': '$ NO no' }, 'read')).rejects.toMatchObject({ code: 'FLAG_FAILED' });
    await expect(changeOn({ 'UID MOVE': '$ NO no' }, 'move')).rejects.toMatchObject({ code: 'MOVE_FAILED' });
  });
  test('a change without a decision can be retried', async () => {
    await expect(changeOn({ 'UID STORE': 'drop' }, 'read')).rejects.toMatchObject({ code: 'NoConnection' });
    const busy = changeOn({ 'UID STORE': '$ NO [INUSE] busy' }, 'read');
    await expect(busy).rejects.toMatchObject({ serverResponseCode: 'INUSE', code: undefined });
    // Without any folder in the server's answer, nothing can be archived. The failure is temporary.
    const blank = changeOn({ LIST: '$ OK' }, 'archive');
    await expect(blank).rejects.toMatchObject({ code: 'InvalidResponse', refusal: undefined });
  });
  test("a half-finished move is not repeated after a refusal, so copies don't pile up", async () => {
    const copying = { CAPABILITY: '* CAPABILITY IMAP4rev1 UIDPLUS\n$ OK' };
    const refused = changeOn({ ...copying, 'UID STORE': '$ NO no' }, 'move');
    await expect(refused).rejects.toMatchObject({ code: 'FLAG_FAILED' });
    // The next attempt finds the copies.
    const cut = changeOn({ ...copying, 'UID EXPUNGE': 'drop' }, 'move');
    await expect(cut).rejects.toMatchObject({ code: 'NoConnection' });
  });
  test("archiving skips folders that can't hold letters", async () => {
    const LIST = '* LIST (\\NoSelect) "/" Archives\n* LIST () "/" Archives/2025\n* LIST () "/" Archive\n$ OK';
    expect(await changeOn({ LIST }, 'archive')).toMatchObject({ destination: 'Archive' });
    const refused = changeOn({ LIST: LIST.replace('/" Archive\n', '/" Old\n') }, 'archive');
    await expect(refused).rejects.toMatchObject({ code: 'FOLDER_MISSING' });
  });
  test("a move without a reported new place can't be undone", async () => {
    expect(await changeOn({}, 'move')).toMatchObject({ moved: true, undo: [] });
  });
});
