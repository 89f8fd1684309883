import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type Dovecot, startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { startScriptedImap } from '../../../tests/mail-servers/scripted-imap.ts';
import { startSlowLine } from '../../../tests/mail-servers/slow-line.ts';
import { SERVER_PATIENCE } from '../service/server-settings.ts';
import { createImapClient } from './create-imap-client.ts';
import type { ImapClient } from './imap-client.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const letters = ['Первое', 'Второе', 'Третье'].map((subject) => ({
  source: `From: <boris@velmora.test>\r\nSubject: ${subject}\r\n\r\nТекст\r\n`,
}));

async function connected(
  { host, port }: Pick<Dovecot, 'host' | 'port'>,
  patience = SERVER_PATIENCE,
): Promise<ImapClient> {
  const auth = { user: user.email, pass: user.password };
  const client = createImapClient({ host, port, auth, ...patience }, 'custom');
  await client.connect();
  return client;
}

describe.each([
  { offer: 'MOVE', without: [] },
  { offer: 'only UIDPLUS', without: ['MOVE'] },
] as const)('a move on a server that offers $offer', ({ without }) => {
  let server: Dovecot;
  let client: ImapClient;
  const deletedMarks = async (uids: string) => {
    const rows = await client.fetch(uids, { flags: true });
    return rows.map(({ uid, flags }) => [uid, flags?.has('\\Deleted')]);
  };
  beforeAll(async () => {
    server = await startDovecot({ users: [user], without });
  });
  afterAll(() => server.close());

  test('takes exactly the given messages, even beside one marked as deleted', async () => {
    await server.addMessages(user.email, 'INBOX', letters);
    client = await connected(server);
    await client.openMailbox('INBOX');
    await client.addFlags([3], ['\\Deleted']);

    const { uids, uidValidity } = await client.move([1], 'Архив');

    expect(await deletedMarks('1:*')).toEqual([
      [2, false],
      [3, true],
    ]);
    expect(await client.openMailbox('Архив')).toMatchObject({ exists: 1, uidValidity });
    expect([...uids]).toEqual([[1, 1]]);
    await client.logout();
  });

  test('refused by the server leaves the message in its folder, not marked as deleted', async () => {
    client = await connected(server);
    await client.openMailbox('INBOX');
    await expect(client.move([2], 'Нет такой')).rejects.toMatchObject({ serverResponseCode: 'TRYCREATE' });
    expect(await deletedMarks('2')).toEqual([[2, false]]);
    await client.logout();
  });

  test('loses nothing when another program removes one of the messages meanwhile', async () => {
    await server.addMessages(user.email, 'Вдвоём', letters);
    client = await connected(server);
    await client.openMailbox('Вдвоём');
    const other = await connected(server);
    await other.openMailbox('Вдвоём');
    await other.move([1], 'Корзина');

    // Not a permanent refusal: without the missing message, the move succeeds.
    await expect(client.move([1, 2], 'Архив')).rejects.toMatchObject({ refusal: 'for now' });

    await other.openMailbox('Вдвоём');
    expect(await other.search({ all: true })).toEqual([2, 3]);
    await Promise.all([client.logout(), other.logout()]);
  });
});

test('a large letter can be sent and received over a slow line', async () => {
  await using server = await startDovecot({ users: [user] });
  await using line = await startSlowLine(server, 3_000_000);
  const client = await connected(line, { ...SERVER_PATIENCE, socketTimeout: 3000, progressTimeout: 3000 });
  const source = Buffer.alloc(12_000_000, `${'x'.repeat(98)}\r\n`);
  await client.append('INBOX', source, []);
  await client.openMailbox('INBOX');
  const [letter] = await client.fetch([1], { source: true });
  expect(letter?.source?.equals(source)).toBe(true);
  await client.logout();
});

test('each of many concurrent commands gets its full time limit', async () => {
  await using server = await startDovecot({ users: [user] });
  await using line = await startSlowLine(server, 2500);
  const client = await connected(line, { ...SERVER_PATIENCE, progressTimeout: 3000 });
  const folders = Array.from({ length: 14 }, (_, index) => ['INBOX', 'Архив'][index % 2] as string);
  const answers = folders.map((path) => client.view().searchIn(path, { all: true }));
  expect(await Promise.all(answers)).toEqual(folders.map(() => []));
  client.close();
});

test('an invented range of UIDs fills no memory, and the letters are still moved', async () => {
  const everything = '1:4294967295';
  await using server = await startScriptedImap({
    SELECT: '* 4294967295 EXISTS\n* OK [UIDVALIDITY 1] ok\n$ OK',
    'UID MOVE 1 ': `* VANISHED ${everything}\n* OK [COPYUID 7 ${everything} ${everything}] ok\n$ OK`,
    'UID MOVE 2:3 ': '$ OK [COPYUID 7 2:3 9,8] ok',
    'UID SEARCH': `* ESEARCH (TAG "$") UID ALL ${everything}\n$ OK`,
    FETCH: '* 1 FETCH (UID 99999999999 FLAGS ())\n* 2 FETCH (UID 2 FLAGS ())\n$ OK',
  });
  const client = await connected(server);
  await client.openMailbox('INBOX');
  const began = performance.now();
  expect(await client.move([1], 'Архив')).toEqual({ uidValidity: '7', uids: new Map() });
  await expect(client.search({ all: true })).rejects.toMatchObject({ code: 'InvalidResponse' });
  expect(performance.now() - began).toBeLessThan(1_000);
  expect(await client.fetchBySequence('1:2', { flags: true })).toMatchObject([{ uid: 2 }]);
  expect((await client.move([2, 3], 'Архив')).uids).toEqual(
    new Map([
      [2, 9],
      [3, 8],
    ]),
  );
  client.close();
});

test("a command sent after the server's goodbye counts as failed", async () => {
  const works: ((client: ImapClient) => Promise<unknown>)[] = [
    (client) => client.append('Sent', Buffer.from('letter'), []),
    (client) => client.renameFolder('a', 'b'),
    (client) => client.deleteFolder('a'),
    (client) => client.openMailbox('a'),
    (client) => client.namespace(),
  ];
  await using server = await startScriptedImap({ 'UID SEARCH': '* SEARCH\n* BYE Shutting down\n$ OK' });
  for (const work of works) {
    const client = await connected(server);
    await client.openMailbox('INBOX');
    expect(await client.search({ all: true })).toEqual([]);
    await expect(work(client)).rejects.toMatchObject({ code: 'NoConnection', refusal: undefined });
  }
});

test('the namespace is requested once per session', async () => {
  await using server = await startScriptedImap({
    CAPABILITY: '* CAPABILITY IMAP4rev1 NAMESPACE\n$ OK',
    NAMESPACE: '* NAMESPACE (("INBOX." ".")) NIL NIL\n$ OK',
  });
  const client = await connected(server);
  const answers = [await client.namespace(), await client.namespace()];
  expect(answers).toEqual(Array(2).fill({ prefix: 'INBOX.', delimiter: '.' }));
  expect(server.commands.filter((command) => command.includes('NAMESPACE'))).toHaveLength(1);
});

test('a folder that was recreated during a lost connection makes no letter look damaged', async () => {
  let epoch = 0;
  await using server = await startScriptedImap({
    SELECT: () => {
      epoch += 1;
      return `* 1 EXISTS\n* OK [UIDVALIDITY ${epoch}] ok\n* OK [UIDNEXT 2] ok\n$ OK`;
    },
    'UID FETCH': 'drop',
  });
  const client = await connected(server);
  await client.openMailbox('INBOX');
  await expect(client.fetch([1], { source: true })).rejects.toMatchObject({ code: 'NoConnection' });
});

test('a letter with forbidden flags is listed with its valid flags', async () => {
  const rows = [
    '* 1 FETCH (UID 1 FLAGS (\\Seen))',
    '* 2 FETCH (UID 2 FLAGS (work*done a)b 50% "x \\Flagged) RFC822.SIZE 4)',
    '* 3 FETCH (UID 3 BODYSTRUCTURE ("TEXT" "PLAIN" ("NAME" "FLAGS (a*)") NIL NIL "7BIT" 1 1) FLAGS ())',
  ];
  await using server = await startScriptedImap({
    SELECT: '* 3 EXISTS\n* OK [UIDVALIDITY 1] ok\n$ OK [READ-WRITE]',
    'UID FETCH': `${rows.join('\n')}\n$ OK`,
  });
  const client = await connected(server);
  await client.openMailbox('INBOX');
  const found = await client.fetch('1:3', { flags: true, size: true });
  expect(found.map(({ uid, flags }) => [uid, [...(flags ?? [])]])).toEqual([
    [1, ['\\Seen']],
    [2, ['\\Flagged']],
    [3, []],
  ]);
  expect(found[2]?.bodyStructure?.parameters?.name).toBe('FLAGS (a*)');
  client.close();
});

test('a letter is parsed the same in the common and in an unusual format', async () => {
  const plain = '("TEXT" "PLAIN" ("CHARSET" "utf-8") NIL NIL "7BIT" 3 1 NIL NIL NIL NIL)';
  const file = (name: string) =>
    `("APPLICATION" "PDF" ("NAME" ${name}) NIL NIL "BASE64" 9 NIL ("ATTACHMENT" NIL) NIL NIL)`;
  const date = 'INTERNALDATE " 5-Dec-2026 10:00:00 +0300"';
  const usual = [
    `FLAGS (\\Seen $Label1) ${date} RFC822.SIZE 40`,
    `BODYSTRUCTURE (${plain}${file('"{3}"')} "MIXED" ("BOUNDARY" "a(b)") NIL NIL NIL)`,
    'BODY[HEADER.FIELDS (SUBJECT TO)]<0> {12}\nSubject: (1)',
    'BODY[1]<0> {3}\n)"{',
  ].join(' ');
  const own = [
    `Flags (\\Seen $Label1) MODSEQ (9) ${date} RFC822.SIZE 40`,
    `BODYSTRUCTURE (${plain} ${file('{3}\n{3}')} "MIXED" ("BOUNDARY" "a\\(b)") NIL NIL NIL)`,
    'BODY[HEADER.FIELDS ("SUBJECT" "TO")]<0> "Subject: (1)"',
    'BODY[1]<0> {3}\n)"{',
  ].join(' ');
  await using server = await startScriptedImap({
    SELECT: '* 2 EXISTS\n* OK [UIDVALIDITY 1] ok\n$ OK',
    'UID FETCH': `* 1 FETCH (UID 1 ${usual})\n* 2 FETCH (UID 2 ${own})\n$ OK`,
  });
  const client = await connected(server);
  await client.openMailbox('INBOX');
  const [first, second] = await client.fetch('1:2', {
    headers: { fields: ['subject'], maxLength: 99 },
    bodyParts: [{ key: '1', maxLength: 9 }],
  });
  expect(first).toMatchObject({ seq: 1, size: 40, internalDate: new Date('2026-12-05T07:00:00Z') });
  expect(first?.headers?.toString()).toBe('Subject: (1)');
  expect(first?.bodyStructure?.childNodes?.[1]?.parameters?.name).toBe('{3}');
  expect(first?.bodyParts?.get('1')?.toString()).toBe(')"{');
  expect(second).toMatchObject({ ...first, seq: 2, uid: 2 });
  client.close();
});

test('requests about several folders are pipelined, and a change waits for their answers', async () => {
  await using scripted = await startScriptedImap({ 'EXAMINE "Late"': null });
  const client = await connected(scripted);
  const asked = ['Late', 'Next'].map((path) => client.view().searchIn(path, { seen: false }));
  const change = client.createFolder('New');
  const outcomes = Promise.allSettled([...asked, change]);
  const sent = () => scripted.commands.slice(-4).map((command) => command.split(' ').slice(0, 2).join(' '));
  await expect.poll(sent).toEqual(['EXAMINE "Late"', 'UID SEARCH', 'EXAMINE "Next"', 'UID SEARCH']);
  client.close();
  expect((await outcomes).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected']);
});

test('a Russian search of several folders works without non-synchronising literals', async () => {
  let searching = '';
  await using scripted = await startScriptedImap({
    'UID SEARCH CHARSET': (_, tag) => {
      searching = tag;
      return '+ go on';
    },
    '': () => (searching ? `* SEARCH 7\n${searching} OK` : '$ OK'),
  });
  const client = await connected(scripted);
  const asked = ['One', 'Two'].map((path) => client.view().searchIn(path, { subject: 'Счёт' }));
  expect(await Promise.all(asked)).toEqual([[7], [7]]);
  client.close();
});

test("a view doesn't trust a constant change counter or a shrinking folder", async () => {
  await using scripted = await startScriptedImap({
    EXAMINE: '* 2 EXISTS\n* OK [UIDVALIDITY 1] ok\n* OK [HIGHESTMODSEQ 0] ok\n$ OK',
    FETCH: '* 1 FETCH (UID 4 FLAGS ())\n$ OK',
  });
  const client = await connected(scripted);
  const view = client.view();
  expect(await view.openMailbox('INBOX')).toEqual({ path: 'INBOX', exists: 2, uidValidity: '1' });
  expect(await view.fetchBySequence('1', { flags: true })).toHaveLength(1);
  await expect(view.fetchBySequence('1:2', { flags: true })).rejects.toMatchObject({
    code: 'InvalidResponse',
  });
  expect(view.isOpen).toBe(false);
  client.close();
});

test.each([
  { answers: 'in the newer way', first: '* ESEARCH (TAG "$") UID ALL 4:5\n$ OK' },
  { answers: 'after it has said that it is done', first: '$ OK\n* SEARCH 4 5' },
])('a search of several folders is complete when the server answers $answers', async ({ first }) => {
  const answers = [first];
  await using scripted = await startScriptedImap({
    EXAMINE: '* 2 EXISTS\n* OK [UIDVALIDITY 1] ok\n$ OK',
    'UID SEARCH': () => answers.pop() ?? '* SEARCH 4 5\n$ OK',
  });
  const client = await connected(scripted);
  const view = client.view();
  const uids = await view.searchIn('INBOX', { seen: false }).catch(() => undefined);
  expect(view.isOpen ? uids : await client.searchIn('INBOX', { seen: false })).toEqual([4, 5]);
  client.close();
});

test('a server that asks for a pause gets one pause for all earlier commands', async () => {
  const refusal = '$ BAD Request is throttled. Suggested Backoff Time: 500 milliseconds';
  await using scripted = await startScriptedImap({ EXAMINE: refusal });
  const client = await connected(scripted);
  const began = performance.now();
  const asked = Array.from({ length: 20 }, (_, index) => client.view().openMailbox(`${index}`));
  const outcomes = await Promise.allSettled(asked);
  const waitedMs = performance.now() - began;
  expect(new Set(outcomes.map(({ status }) => status))).toEqual(new Set(['rejected']));
  expect(waitedMs).toBeGreaterThan(450);
  expect(waitedMs).toBeLessThan(5_000);
  client.close();
});

test('all message parts are received, whatever order the server sends them in', async () => {
  let first = '';
  const part = (uid: number, key: string) => `* ${uid} FETCH (UID ${uid} BODY[${key}]<0> "${key}")`;
  await using scripted = await startScriptedImap({
    SELECT: '* 2 EXISTS\n* OK [UIDVALIDITY 7] ok\n$ OK',
    'UID FETCH 1': (_, tag) => {
      first = tag;
      return null;
    },
    'UID FETCH 2': () => `${part(2, '1.1')}\n$ OK\n${part(1, '1')}\n${first} OK`,
  });
  const client = await connected(scripted);
  await client.openMailbox('INBOX');
  const fetchPart = (uid: number, key: string) => client.fetch([uid], { bodyParts: [{ key, maxLength: 9 }] });
  const rows = (await Promise.all([fetchPart(1, '1'), fetchPart(2, '1.1')])).flat();
  expect(rows.map(({ uid, bodyParts }) => [uid, ...(bodyParts?.keys() ?? [])])).toEqual([
    [1, '1'],
    [2, '1.1'],
  ]);
});
