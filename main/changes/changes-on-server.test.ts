import { setTimeout as pause } from 'node:timers/promises';
import { ImapFlow } from 'imapflow';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { MailAction } from '../../shared/mail/listing.ts';
import { type MessageSummary, messagePlace } from '../../shared/mail/message.ts';
import { openMailPage } from '../../tests/mail-page.ts';
import { type Dovecot, startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { startScriptedImap } from '../../tests/mail-servers/scripted-imap.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { testAccount } from '../../tests/test-account.ts';
import { createImapClient } from '../mail/imap/create-imap-client.ts';
import type { ImapClient } from '../mail/imap/imap-client.ts';
import { ImapFailure } from '../mail/imap/imap-failure.ts';
import { createMailService } from '../mail/service/mail-service.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
let server: Dovecot;
beforeAll(async () => {
  server = await startDovecot({ users: [user] });
});
afterAll(() => server.close());

let folderNumber = 0;
const subjects = ['один', 'два', 'три'];
/** Creates new folders for each test. */
async function fill(messages = subjects): Promise<{ from: string; to: string; back: string }> {
  folderNumber += 1;
  const [from, to, back] = ['Папка', 'Дела', 'Счета'].map((name) => `${name} ${folderNumber}`) as [
    string,
    string,
    string,
  ];
  await server.addMessages(user.email, from, messages.map(letter));
  for (const folder of [to, back]) await server.createFolder(user.email, folder);
  return { from, to, back };
}

function letter(subject: string) {
  const encoded = `=?utf-8?B?${Buffer.from(subject).toString('base64')}?=`;
  return {
    source: `Subject: ${encoded}\r\nMessage-ID: <${folderNumber}.${encodeURI(subject)}@x>\r\nFrom: a@b.test\r\n\r\nТекст`,
  };
}

/** The program on this computer. `restart` ends it and starts it again with its stored profile. */
function startProgram(on = server, createImap = createImapClient) {
  const account = testAccount(user, on);
  const store = createProfileInMemory({ accounts: [account] });
  const directMail = createMailService({ createImap });
  const open = () => openMailPage(store, directMail);
  const program = {
    account,
    store,
    page: open(),
    async restart() {
      await program.page.queue.stop();
      program.page = open();
      program.page.queue.wake();
    },
    async list(folder: string) {
      const messages = await program.page.list(account, folder);
      return messages
        .map(({ subject, read, starred }) => `${subject}${read ? ' read' : ''}${starred ? ' starred' : ''}`)
        .toSorted();
    },
    async settle() {
      while ((await program.page.status()).pending > 0) {
        await pause(50);
        program.page.queue.serverAnswered(account);
      }
    },
  };
  return program;
}
const refOf = (message: MessageSummary) => ({ accountId: message.accountId, ...messagePlace(message) });

test('changes made offline look the same before and after the server has applied them', async () => {
  const { from, to, back } = await fill();
  await server.addMessages(user.email, 'INBOX', [letter('новое')]);
  const program = startProgram();
  const { account } = program;
  await program.page.listFolders(account.id);
  const [three] = await program.page.list(account, from);
  const [unread] = await program.page.list(account, 'INBOX');
  if (!three || !unread) throw new Error('A folder is empty.');
  await server.stop();

  await program.page.updateMessage({ ...refOf(unread), read: true, summary: unread });
  await program.page.moveMessage({ ...refOf(three), destination: to, summary: three });
  const [moved] = await program.page.list(account, to);
  if (!moved) throw new Error('The moved message is not listed.');
  await program.page.updateMessage({ ...refOf(moved), starred: true });
  await program.restart();
  await program.page.moveMessage({ ...refOf(moved), destination: back, summary: moved });
  await program.page.renameMailFolder({ accountId: account.id, path: back, name: 'Итоги' });
  await program.page.updateMessage({ ...refOf(moved), read: true });
  expect([await program.list(to), await program.list('Итоги')]).toEqual([[], ['три read starred']]);
  expect(await program.page.getInboxUnreadCounts([account.id])).toEqual({ [account.id]: 0 });

  await server.start();
  await program.restart();
  await program.settle();
  const lists = async () => [await program.list(from), await program.list(to), await program.list('Итоги')];
  const expected = [['два', 'один'], [], ['три read starred']];
  expect(await lists()).toEqual(expected);
  await program.store.mutate((profile) => {
    delete profile.mailMutations;
  });
  expect(await lists()).toEqual(expected);
  expect(await program.page.status()).toEqual({ pending: 0, failed: 0 });
  await program.page.queue.stop();
});

test('after a crash during a bulk move, no letter is duplicated and later changes are kept', async () => {
  const names = Array.from({ length: 1000 }, (_, index) => `письмо ${index}`);
  const { from, to } = await fill(names);
  const program = startProgram();
  const { account, store } = program;
  await program.page.listFolders(account.id);
  const refs = names.map((subject, index) => ({ subject, uid: index + 1 }));
  const [newest] = await program.page.list(account, from);
  if (!newest) throw new Error('The folder is empty.');
  await server.stop();
  const actions = refs.map(({ subject, uid }): MailAction => {
    const summary = {
      ...newest,
      subject,
      messageId: newest.messageId.replace(/[^.]*@/, `${encodeURI(subject)}@`),
    };
    return { ...refOf(newest), uid, action: 'move', destination: to, summary };
  });
  const locator = { kind: 'imap' as const, connectionId: account.id, folder: from, uid: 5 };
  await store.mutate((profile) => {
    const { uidValidity = '' } = newest;
    profile.localMailReminders = [
      {
        id: 'r',
        dueAt: '',
        mailboxIdentity: '',
        revision: 1,
        status: 'pending',
        locator: { ...locator, uidValidity },
      },
    ];
  });
  const results = await program.page.batchMessages(actions);
  await program.page.batchMessages(
    results.slice(0, 3).map(({ undo }) => ({ ...(undo as MailAction), action: 'star' })),
  );

  await server.start();
  store.failure = new Error('The program was killed.');
  program.page.queue.serverAnswered(account);
  while (store.failure) await pause(20);
  await program.restart();
  await program.settle();
  expect(await program.page.status()).toEqual({ pending: 0, failed: 0 });
  const folders = await program.page.listFolders(account.id);
  const total = (path: string) => folders.find((folder) => folder.path === path)?.total;
  expect([total(from), total(to)]).toEqual([0, 1000]);
  const [reminder] = (await store.load()).localMailReminders ?? [];
  expect(reminder?.locator).toMatchObject({ folder: to, uid: 5 });
  const starred = await program.page.listMessages({ folder: to, starredOnly: true, cursor: {} });
  expect(starred.messages.map(({ subject }) => subject).toSorted()).toEqual(names.slice(0, 3));
  await program.page.queue.stop();
});

test.each([
  { ends: 'connection', copies: 'are there', times: 3 },
  { ends: 'connection', copies: 'are missing', times: 1 },
  { ends: 'program', copies: 'are there', times: 1 },
])(
  'each letter is moved once by copying if the $ends ends $times times and the copies $copies',
  async ({ ends, copies, times }) => {
    vi.useFakeTimers({ toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    await using plain = await startDovecot({ users: [user], without: ['MOVE'] });
    const names = Array.from({ length: 40 }, (_, index) => `письмо ${index}`);
    // Two letters are identical.
    names[35] = 'письмо 5';
    await plain.addMessages(user.email, 'INBOX', names.map(letter));
    // The person has copied one of them before.
    await plain.addMessages(user.email, 'Дела', [letter('письмо 20')]);
    let moves = 0;
    const program = startProgram(plain, (settings, provider) => {
      const client = createImapClient(settings, provider);
      const move: ImapClient['move'] = async (uids, destination) => {
        moves += 1;
        if (moves === 1 || moves > times + 1) return client.move(uids, destination);
        if (copies === 'are there') {
          const { host, port, auth } = settings;
          const other = new ImapFlow({ host, port, auth, secure: true, logger: false });
          await other.connect();
          await other.mailboxOpen('INBOX');
          await other.messageCopy([...uids], destination, { uid: true });
          await other.logout();
        }
        if (ends === 'program') program.store.failure = new Error('The program was killed.');
        throw new ImapFailure('', { code: 'NoConnection' });
      };
      return Object.create(client, { move: { value: move } });
    });
    const { account, page, store } = program;
    await page.listFolders(account.id);
    const letters = await page.list(account, 'INBOX');
    const actions = letters.map((summary) => ({ ...refOf(summary), destination: 'Дела', summary }));
    await page.batchMessages(actions.map((action) => ({ ...action, action: 'move' })));
    while (moves < 2 || store.failure) await pause(20);
    if (ends === 'program') await program.restart();
    while ((await program.page.status()).pending > 0) {
      await pause(20);
      vi.setSystemTime(Date.now() + 60_000);
      program.page.queue.wake();
    }
    const all = [...names, 'письмо 20'].toSorted();
    expect([await program.list('INBOX'), await program.list('Дела')]).toEqual([[], all]);
    expect(await program.page.status()).toEqual({ pending: 0, failed: 0 });
    await program.page.queue.stop();
  },
);

test('all letters of a bulk move return after one of its answers was lost', async () => {
  await using plain = await startDovecot({ users: [user], without: ['MOVE'] });
  const names = Array.from({ length: 700 }, (_, index) => `письмо ${index}`);
  await plain.addMessages(user.email, 'INBOX', names.map(letter));
  await plain.createFolder(user.email, 'Дела');
  let moves = 0;
  const program = startProgram(plain, (settings, provider) => {
    const client = createImapClient(settings, provider);
    const move: ImapClient['move'] = async (uids, destination) => {
      moves += 1;
      if (moves === 3) throw new ImapFailure('', { code: 'NoConnection' });
      return client.move(uids, destination);
    };
    return Object.create(client, { move: { value: move } });
  });
  const { account, page } = program;
  await page.listFolders(account.id);
  const [newest] = await page.list(account, 'INBOX');
  if (!newest) throw new Error('The inbox is empty.');
  const actions = names.map((subject, index): MailAction => {
    const messageId = newest.messageId.replace(/[^.]*@/, `${encodeURI(subject)}@`);
    const summary = { ...newest, subject, messageId };
    return { ...refOf(newest), uid: index + 1, action: 'move', destination: 'Дела', summary };
  });
  const results = await page.batchMessages(actions);
  await program.settle();
  await page.batchMessages(results.flatMap(({ undo }) => undo ?? []));
  await program.settle();
  const folders = await page.listFolders(account.id);
  expect(folders.find(({ path }) => path === 'INBOX')?.total).toBe(700);
  expect(await page.status()).toEqual({ pending: 0, failed: 0 });
  await page.queue.stop();
});

test('two identical letters both arrive if one is moved before and one after a restart', async () => {
  await using plain = await startDovecot({ users: [user], without: ['MOVE'] });
  await plain.addMessages(user.email, 'INBOX', ['один', 'один'].map(letter));
  await plain.createFolder(user.email, 'Дела');
  const program = startProgram(plain);
  await program.page.listFolders(program.account.id);
  for (const summary of await program.page.list(program.account, 'INBOX')) {
    await program.page.moveMessage({ ...refOf(summary), destination: 'Дела', summary });
    await program.settle();
    await program.restart();
  }
  expect(await program.list('Дела')).toEqual(['один', 'один']);
  await program.page.queue.stop();
});

test('changes refused by a replaced server are reported, and later ones continue', async () => {
  const { from, to, back } = await fill();
  const program = startProgram();
  const { account, page } = program;
  await page.listFolders(account.id);
  const [three, two] = await page.list(account, from);
  if (!three || !two) throw new Error('The folder is empty.');
  await server.stop();
  await page.updateMessage({ ...refOf(three), starred: true });
  await page.deleteMailFolder({ accountId: account.id, path: back });
  await page.createMailFolder({ accountId: account.id, name: `Новая ${from}` });
  await server.renewUidValidity(user.email, from);
  await server.start();
  await program.settle();
  const { error, ...counts } = await page.status();
  expect(counts).toEqual({ pending: 0, failed: 1, accountId: account.id });
  expect(error).toBe('Папка обновилась на сервере. Обновите список писем.');
  const paths = (await page.listFolders(account.id)).map(({ path }) => path);
  expect(paths).toEqual(expect.arrayContaining([from, to, `Новая ${from}`]));
  expect(paths).not.toContain(back);
  expect(await program.list(from)).toEqual(['два', 'один', 'три']);
  await page.queue.stop();
});

test.each(['here', 'on another device'])(
  'after a rename, letters open in a new folder with the old name, made %s',
  async (where) => {
    const { from, to } = await fill();
    const program = startProgram();
    const { account, page } = program;
    await page.listFolders(account.id);
    const [old] = (await page.list(account, from)) as [MessageSummary];
    await page.renameMailFolder({ accountId: account.id, path: from, name: `Старая ${from}` });
    await program.settle();
    expect(await page.readMessage(refOf(old))).toMatchObject({ subject: 'три' });
    const creator = where === 'here' ? program : startProgram();
    await creator.page.createMailFolder({ accountId: account.id, name: from });
    await creator.settle();
    await server.addMessages(user.email, from, [letter('новое')]);
    await page.listFolders(account.id);
    expect(await program.list(from)).toEqual(['новое']);
    const [fresh] = (await page.list(account, from)) as [MessageSummary];
    expect(await page.readMessage(refOf(fresh))).toMatchObject({ subject: 'новое' });
    await page.moveMessage({ ...refOf(fresh), destination: to, summary: fresh });
    await program.settle();
    expect([await program.list(from), await program.list(to)]).toEqual([[], ['новое read']]);
    expect(await page.status()).toEqual({ pending: 0, failed: 0 });
    await Promise.all([page.queue.stop(), creator.page.queue.stop()]);
  },
);

test.each([[[]], [['UIDPLUS'] as const]])(
  'undoing a move brings back the letters that still exist (extensions missing on the server: %j)',
  async (without) => {
    await using plain = await startDovecot({ users: [user], without });
    await plain.addMessages(user.email, 'INBOX', subjects.map(letter));
    const [here, there] = [startProgram(plain), startProgram(plain)];
    await here.page.listFolders(here.account.id);
    const shown = await here.page.list(here.account, 'INBOX');
    const actOn = (summary: MessageSummary, action: 'archive' | 'trash') => ({
      ...refOf(summary),
      action,
      summary,
    });
    await there.page.batchMessages(shown.slice(0, 1).map((summary) => actOn(summary, 'trash')));
    await there.settle();
    const results = await here.page.batchMessages(shown.map((summary) => actOn(summary, 'archive')));
    await here.settle();
    expect(await here.list('Архив')).toEqual(['два', 'один']);
    await here.page.batchMessages(results.flatMap(({ undo }) => undo ?? []));
    await here.settle();
    expect([await here.list('INBOX'), await here.list('Архив')]).toEqual([['два', 'один'], []]);
    expect(await here.page.status()).toEqual({ pending: 0, failed: 0 });
    for (const { page } of [here, there]) await page.queue.stop();
  },
);

test('a letter that was just moved can be forwarded with its attachments', async () => {
  const { from, to } = await fill([]);
  const source = [
    'Subject: x',
    'Message-ID: <file@x>',
    'Content-Type: multipart/mixed; boundary=b',
    '',
    '--b\r\n\r\nText',
    '--b\r\nContent-Disposition: attachment; filename=a.txt\r\n\r\nfile',
    '--b--',
  ].join('\r\n');
  await server.addMessages(user.email, from, [{ source }]);
  const { account, page, settle } = startProgram();
  await page.listFolders(account.id);
  const [summary] = await page.list(account, from);
  if (!summary) throw new Error('The folder is empty.');
  await server.stop();
  await page.moveMessage({ ...refOf(summary), destination: to, summary });
  const [moved] = await page.list(account, to);
  if (!moved) throw new Error('The moved message is not listed.');
  await server.start();
  const names = async () =>
    (await page.readAttachments(account, messagePlace(moved), [0])).map(({ filename }) => filename);
  expect(await names()).toEqual(['a.txt']);
  await settle();
  expect(await names()).toEqual(['a.txt']);
  await page.queue.stop();
});

test("undoing a move in Gmail restores the letter's labels", async () => {
  const answer = (uid: number, validity: number) =>
    `* OK [COPYUID ${validity} ${uid} ${uid + 40}] moved\n$ OK`;
  const moves = [answer(1, 2), answer(41, 1)];
  await using gmail = await startScriptedImap({
    CAPABILITY: '* CAPABILITY IMAP4rev1 UIDPLUS MOVE X-GM-EXT-1\n$ OK',
    LIST: '* LIST (\\Inbox) "/" INBOX\n* LIST (\\Trash) "/" Trash\n$ OK',
    'SELECT INBOX': '* 1 EXISTS\n* OK [UIDVALIDITY 1] ok\n* OK [UIDNEXT 2] ok\n$ OK [READ-WRITE]',
    'SELECT Trash': '* 1 EXISTS\n* OK [UIDVALIDITY 2] ok\n* OK [UIDNEXT 42] ok\n$ OK [READ-WRITE]',
    'UID FETCH 1 ': '* 1 FETCH (UID 1 X-GM-LABELS ("\\\\Inbox" "\\\\Sent" "&BBQENQQ7BDA-"))\n$ OK',
    'UID FETCH 41 ': '* 1 FETCH (UID 41 X-GM-LABELS ())\n$ OK',
    'UID MOVE': () => moves.shift() ?? '$ NO',
  });
  const { page, account } = startProgram({ ...gmail, port: gmail.port } as unknown as Dovecot);
  const letter = { accountId: account.id, folder: 'INBOX', uid: 1, uidValidity: '1' };
  const isDone = () => expect.poll(page.status).toEqual({ pending: 0, failed: 0 });
  const [result] = await page.batchMessages([{ ...letter, action: 'trash' }]);
  await isDone();
  await page.batchMessages(result?.undo ? [result.undo] : []);
  await isDone();
  const last = gmail.commands.findLast((command) => command.startsWith('UID STORE'));
  expect(last).toBe('UID STORE 81 +X-GM-LABELS (\\Inbox "&BBQENQQ7BDA-")');
  await page.queue.stop();
});

test('a letter archived from a Gmail label leaves the inbox too', async () => {
  await using gmail = await startScriptedImap({
    CAPABILITY: '* CAPABILITY IMAP4rev1 UIDPLUS MOVE SPECIAL-USE X-GM-EXT-1\n$ OK',
    LIST: '* LIST (\\Inbox) "/" INBOX\n* LIST () "/" Work\n* LIST (\\All) "/" All\n$ OK',
    'SELECT Work': '* 1 EXISTS\n* OK [UIDVALIDITY 1] ok\n* OK [UIDNEXT 2] ok\n$ OK [READ-WRITE]',
    'UID FETCH 1 ': '* 1 FETCH (UID 1 X-GM-LABELS ("\\\\Inbox" "\\\\Important"))\n$ OK',
  });
  const { page, account } = startProgram({ ...gmail, port: gmail.port } as unknown as Dovecot);
  const letter = { accountId: account.id, folder: 'Work', uid: 1, uidValidity: '1' };
  await page.batchMessages([{ ...letter, action: 'archive' }]);
  await expect.poll(page.status).toEqual({ pending: 0, failed: 0 });
  const changes = gmail.commands.filter((command) => /^UID (?:STORE|MOVE)/.test(command));
  expect(changes).toEqual(['UID STORE 1 -X-GM-LABELS (\\Inbox)', 'UID MOVE 1 "All"']);
  await page.queue.stop();
});
