/*
 * Tests message listing against two kinds of IMAP server: one real Dovecot with a single user, and
 * scripted ones whose answers are spelled out per command. Dovecot runs for the whole suite, so
 * letters added by one test stay in the mailbox for the following ones. The tests mostly keep
 * apart by using their own folders, and those that list all folders look up entries by path or
 * compare two listings. Slow or refused connections are simulated by wrapping the client's methods
 * in a context made for that test.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { PasswordAccount } from '../../../shared/accounts/account.ts';
import type { ListPosition } from '../../../shared/mail/listing.ts';
import { type Dovecot, startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import type { StoredMessage } from '../../../tests/mail-servers/maildir.ts';
import { type Script, startScriptedImap } from '../../../tests/mail-servers/scripted-imap.ts';
import { testAccount } from '../../../tests/test-account.ts';
import type { ListingOptions, MailSearch, MessagePage } from '../access/mail-access.ts';
import { createImapClient } from '../imap/create-imap-client.ts';
import { type MailServiceContext, mailServiceContext } from '../service/mail-service-context.ts';
import { listAcrossFolders, listMessages } from './mail-list.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
/**
 * Shared by many tests. A test that counts sign-ins or wraps the client makes its own context, so
 * that its numbers don't depend on the others.
 */
const context = mailServiceContext();
let server: Dovecot;
let account: PasswordAccount;

beforeAll(async () => {
  server = await startDovecot({ users: [user] });
  account = testAccount(user, server);
});
afterAll(() => server.close());

type Letter = Partial<StoredMessage> & { from?: string; subject?: string; body?: string; headers?: string[] };
/**
 * Builds the raw source of a message. Fields that aren't part of the source, such as `read`,
 * `starred` or `damaged`, pass through `rest` unchanged.
 */
function letter({
  from = 'boris@velmora.test',
  subject = 'Привет',
  body = 'Текст',
  headers = [],
  ...rest
}: Letter) {
  // The default type is added only if the test gives none, otherwise the message would have two
  // Content-Type headers.
  const type = headers.some((line) => /^content-type:/i.test(line))
    ? []
    : ['Content-Type: text/plain; charset=utf-8'];
  // Headers have to stay ASCII, so the subject is written as a base64 encoded word.
  const head = [`From: ${from}`, `Subject: =?utf-8?b?${Buffer.from(subject).toString('base64')}?=`];
  // The first empty string becomes the blank line that ends the headers, the last one a line break
  // after the body.
  return { source: [...head, ...type, ...headers, '', body, ''].join('\r\n'), ...rest };
}
/**
 * Both ends are included: numbered(6, 8) gives №6, №7 and №8.
 */
const numbered = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => letter({ subject: `№${from + index}` }));
const page = (options: ListingOptions) => listMessages(context, account, options);
const subjects = ({ messages }: Pick<MessagePage, 'messages'>) => messages.map(({ subject }) => subject);

test('paging reaches the oldest message, with nothing lost or doubled while new mail arrives', async () => {
  await server.addMessages(user.email, 'Paging', numbered(1, 130));
  const listed: string[] = [];
  const sizes: number[] = [];
  let position: ListPosition | null | undefined;
  // `position` is undefined before the first page and null after the last one, so only null ends
  // the loop.
  while (position !== null) {
    const answer = await page({ folder: 'Paging', limit: 50, ...(position && { position }) });
    // A new letter arrives after each page. It gets a higher UID than the boundary in
    // `answer.next`, so it must not show up in later pages or push a letter from one page to the
    // next.
    await server.addMessages(user.email, 'Paging', [letter({ subject: 'Новое' })]);
    listed.push(...subjects(answer));
    sizes.push(answer.messages.length);
    position = answer.next;
  }
  expect(sizes).toEqual([50, 50, 30]);
  // Index 0 stands for №130 and index 129 for №1. No 'Новое' is expected, as the first page was
  // read before the first one arrived.
  expect(listed).toEqual(numbered(1, 130).map((_, index) => `№${130 - index}`));
});

test("a letter that the server can't read hides no other, also in a search", async () => {
  // The damaged letter takes the place of №5. Its receipt time is fixed because it is compared
  // below.
  const damaged = letter({ subject: '№5', damaged: true, receivedAt: new Date('2026-02-05T07:00:00Z') });
  await server.addMessages(user.email, 'Damaged', [...numbered(1, 4), damaged, ...numbered(6, 8)]);
  const find = async (query: string) =>
    subjects(await page({ folder: 'Damaged', search: { query }, limit: 5 }));
  // Five results are wanted and №5 can't be matched, so the search has to go on to №3 to fill the
  // page.
  expect(await find('№')).toEqual(['№8', '№7', '№6', '№4', '№3']);
  expect(await find('нет такого')).toEqual([]);
  const answer = await page({ folder: 'Damaged' });
  // Without a search the damaged letter keeps its place in the order, but has no readable subject.
  expect(subjects(answer)).toEqual(['№8', '№7', '№6', '(Без темы)', '№4', '№3', '№2', '№1']);
  // letter() writes no Date header, so the date shown is the time of receipt.
  expect(answer.messages[3]?.date).toBe('2026-02-05T07:00:00.000Z');
  // Now the newest letter is damaged as well, and the search must still get past it.
  await server.addMessages(user.email, 'Damaged', [damaged]);
  expect(await find('№7')).toEqual(['№7']);
});

test("however many letters the server can't read, two sign-ins are enough to list the others", async () => {
  // Indexes 0, 3, … 57 are damaged: 20 of the 60 letters, which leaves 40 readable ones.
  const every = numbered(1, 60).map((one, index) => (index % 3 === 0 ? { ...one, damaged: true } : one));
  await server.addMessages(user.email, 'Broken disk', every);
  // Counts the sign-in lines in the server's log, in either of two wordings.
  const signIns = async () => (await server.log()).match(/ (Login|Logged in): /g)?.length ?? 0;
  // The log also holds the sign-ins of earlier tests, so only the difference counts.
  const before = await signIns();
  const ownContext = mailServiceContext();
  for (let look = 0; look < 3; look += 1) {
    // The default limit of 60 equals the size of the folder, so one page covers all of it.
    const { messages } = await listMessages(ownContext, account, { folder: 'Broken disk' });
    expect(messages.filter(({ subject }) => subject.startsWith('№'))).toHaveLength(40);
  }
  expect((await signIns()) - before).toBeLessThanOrEqual(2);
});

test('the sender is shown however long the subject is', async () => {
  // The subject is a single line of 50,000 characters, and the sender comes only after it.
  const source = `Subject: ${'long '.repeat(10_000)}\r\nFrom: Eve <eve@velmora.test>\r\n\r\nText`;
  await server.addMessages(user.email, 'Long', [{ source }]);
  const { messages } = await page({ folder: 'Long' });
  expect(messages).toMatchObject([{ from: { name: 'Eve', address: 'eve@velmora.test' } }]);
});

test('the preview shows text that is wrongly declared as base64', async () => {
  const headers = ['Content-Type: text/plain; charset=utf-8', 'Content-Transfer-Encoding: base64'];
  const encoded = Buffer.from('Новость').toString('base64');
  // The first body isn't base64 at all. The second starts with a valid base64 line, followed by a
  // plain footer, so decoding or keeping the whole body would spoil one half of it.
  const bodies = ['Добрый день!', `${encoded}\r\n____\r\nОтписаться`];
  await server.addMessages(
    user.email,
    'Mislabelled',
    bodies.map((body) => letter({ headers, body })),
  );
  const { messages } = await page({ folder: 'Mislabelled' });
  // The letter added last is listed first, so the order is the reverse of `bodies`.
  expect(messages.map(({ preview }) => preview)).toEqual(['Новость ____ Отписаться', 'Добрый день!']);
});

test('a folder with a new UIDVALIDITY is listed from the newest message', async () => {
  await server.addMessages(user.email, 'Renewed', numbered(1, 3));
  const first = await page({ folder: 'Renewed', limit: 1 });
  await server.renewUidValidity(user.email, 'Renewed');
  // The old position points below №3. If it were still followed, the page would show №2 instead of
  // starting again at №3. The cast is valid since two of the three letters remain after the first
  // page, so `next` isn't null.
  const answer = await page({ folder: 'Renewed', limit: 1, position: first.next as ListPosition });
  expect(answer.reset).toBe(true);
  expect(subjects(answer)).toEqual(['№3']);
});

describe('a folder of varied mail', () => {
  const mixed = 'Content-Type: multipart/mixed; boundary=b';
  const attached = [
    '--b',
    'Content-Type: text/plain',
    '',
    'См. вложение',
    '--b',
    'Content-Type: application/pdf',
    '',
    '%PDF',
    '--b--',
  ];
  // The HTML part comes first on purpose: the preview is expected to show the plain text part
  // wherever it stands.
  const html = [
    '--b',
    'Content-Type: text/html; charset=utf-8',
    '',
    '<p>Вёрстка</p>',
    '--b',
    'Content-Type: text/plain; charset=utf-8',
    '',
    'Простой текст',
    '--b--',
  ];
  // The order matters, because the letters get the UIDs 1 to 5 in turn and tests below refer to
  // them by UID. The slash, colon, space and Cyrillic letters in the folder's name show whether
  // message ids are encoded.
  beforeAll(() =>
    server.addMessages(user.email, 'Разное/Счета: 2026', [
      letter({ subject: 'Счёт за воду', body: 'К оплате 300 рублей', read: true }),
      letter({ subject: 'Отпуск', body: `${'х'.repeat(1500)} где-то тут спрятан счёт`, starred: true }),
      letter({
        subject: 'Договор',
        from: 'Вера <Vera@velmora.test>',
        headers: [mixed],
        body: attached.join('\r\n'),
      }),
      letter({
        subject: 'Новости',
        from: 'vera@velmora.test.ru',
        headers: ['Content-Type: multipart/alternative; boundary=b'],
        body: html.join('\r\n'),
      }),
      letter({
        subject: '',
        headers: [
          'Content-Type: text/plain; charset=koi8-r',
          'Content-Transfer-Encoding: quoted-printable',
          'Date: в пятницу',
          'References: <a@x> <b@x>',
          'In-Reply-To: <b@x>',
          'Message-ID: <c@x>',
        ],
        body: '=F0=D2=C9=D7=\r\n=C5=D4',
      }),
    ]),
  );
  const list = (options: ListingOptions) => page({ folder: 'Разное/Счета: 2026', ...options });

  test('can be cancelled before its previews are loaded', async () => {
    const givenUp = new AbortController();
    const context = mailServiceContext({
      createImap(...settings) {
        const client = createImapClient(...settings);
        // The original method is kept before it is replaced, otherwise the wrapper would call
        // itself.
        const { fetchBySequence } = client;
        // Cancels after the rows have arrived but before the caller gets them, so the signal is
        // already aborted when the previews would be loaded.
        client.fetchBySequence = async (...wanted) => {
          const rows = await fetchBySequence(...wanted);
          givenUp.abort(new Error('Another list'));
          return rows;
        };
        return client;
      },
    });
    // Without a position or a search the page is read by sequence numbers, which is the call
    // wrapped above.
    const options = { folder: 'Разное/Счета: 2026' };
    await expect(listMessages(context, account, options, givenUp.signal)).rejects.toThrow('Another list');
    // Leaves time for an unhandled rejection, which would end the program.
    await pause(50);
  });

  test('shows each message with its preview, flags and conversation', async () => {
    const { messages, next, inboxUnread } = await list({ inboxStatus: true });
    expect(next).toBeNull();
    // No test puts a letter into INBOX, so nothing there is unread.
    expect(inboxUnread).toBe(0);
    // Cut to 20 characters because the body of 'Отпуск' starts with 1,500 times the same letter.
    // The first preview shows that koi8-r and a soft line break in quoted-printable are decoded.
    expect(messages.map(({ preview }) => preview.slice(0, 20))).toEqual([
      'Привет',
      'Простой текст',
      'См. вложение',
      'х'.repeat(20),
      'К оплате 300 рублей',
    ]);
    // The separators inside the folder's name are encoded, so the only colons left are the two
    // between the fields. The id ends with UID 5.
    expect(messages[0]).toMatchObject({
      id: 'anna:%D0%A0%D0%B0%D0%B7%D0%BD%D0%BE%D0%B5%2F%D0%A1%D1%87%D0%B5%D1%82%D0%B0%3A%202026:5',
      subject: '(Без темы)',
      messageId: '<c@x>',
      references: ['<a@x>', '<b@x>'],
      inReplyTo: '<b@x>',
      read: false,
    });
    expect(messages.at(-1)).toMatchObject({ read: true, starred: false, hasAttachments: false });
  });

  test.each<{ what: string; search: MailSearch; found: string[] }>([
    {
      what: 'Cyrillic text in subject and body',
      search: { query: 'счёт' },
      found: ['Отпуск', 'Счёт за воду'],
    },
    { what: 'unread mail', search: { unreadOnly: true, query: 'счёт' }, found: ['Отпуск'] },
    { what: 'starred mail', search: { starredOnly: true }, found: ['Отпуск'] },
    { what: 'attachments', search: { attachmentsOnly: true }, found: ['Договор'] },
    { what: 'a part of the sender', search: { from: 'vera@' }, found: ['Новости', 'Договор'] },
    { what: 'one exact sender', search: { exactSender: 'vera@velmora.test' }, found: ['Договор'] },
    { what: 'nothing', search: { query: 'нет такого' }, found: [] },
  ])('is searched for $what', async ({ search, found }) => {
    expect(subjects(await list({ search }))).toEqual(found);
  });

  test('shows where the search matched, also far into the text', async () => {
    const { messages } = await list({ search: { query: 'счёт' } });
    // In 'Отпуск' the match lies behind 1,500 other characters, so its snippet starts with an
    // ellipsis. 'Счёт за воду' matches only in the subject, so it has no snippet.
    expect(messages.map(({ searchSnippet }) => searchSnippet)).toEqual([
      expect.stringMatching(/^… .*спрятан счёт$/),
      undefined,
    ]);
  });

  test('reports the state of messages that were listed before', async () => {
    const { messages } = await list({});
    // The server chooses this value, so it is taken from a first listing.
    const uidValidity = messages[0]?.uidValidity ?? '';
    const ref = (uid: number) => ({ accountId: 'anna', folder: 'Разное/Счета: 2026', uidValidity, uid });
    // With a limit of 1 the page holds only UID 5. That letter is therefore left out of
    // `observed`, UID 1 is reported with its flags, and UID 99 doesn't exist.
    const { observed } = await list({ limit: 1, verifyMessages: [ref(1), ref(99), ref(5)] });
    expect(observed).toEqual([
      { ...ref(1), read: true, starred: false },
      { ...ref(99), missing: true },
    ]);
  });
});

test('every folder has its own page and position', async () => {
  // Without this line, the folder would exist only if the paging test ran before.
  await server.createFolder(user.email, 'Paging');
  await server.addMessages(user.email, 'Спам', [letter({ subject: 'Выигрыш' })]);
  // Null marks a folder that was read to its end, so it gets no page. Folders that aren't in the
  // map start with their first page.
  const positions = new Map([['Paging', null]]);
  const { pages } = await listAcrossFolders(context, account, { positions });
  const byPath = new Map(pages.map((entry) => [entry.path, entry]));
  expect(byPath.get('Paging')).toEqual({ path: 'Paging', position: null });
  expect(byPath.get('Спам')?.page?.messages).toMatchObject([{ subject: 'Выигрыш', folderRole: '\\Junk' }]);
  expect(byPath.get('INBOX')?.page).toMatchObject({ messages: [], next: null });
});

// `most` is the number of connections that may succeed; each further one is refused.
test.each([
  { what: 'a slow server, when further connections help', most: 3 },
  { what: 'a slow server, when they are refused', most: 1 },
  { what: 'a slow line, when one connection is asked everything at once', isSlowLine: true, most: 1 },
  // Repeated, because on a busy machine any connection may seem slow.
])('every folder is listed once over $what', { retry: 3 }, async ({ isSlowLine = false, most }) => {
  await server.addMessages(user.email, 'Спам', [letter({ subject: 'Выигрыш' })]);
  // Counts the clients that are created, including those whose connection is refused.
  let opened = 0;
  const slow = mailServiceContext({
    createImap(settings, provider) {
      opened += 1;
      const client = createImapClient(settings, provider);
      const { view, listFolders } = client;
      client.view = (...listed) => {
        const folder = view(...listed);
        const { openMailbox } = folder;
        folder.openMailbox = async (...path) => {
          // A slow server delays the opening of every folder, which further connections can make
          // up for.
          await pause(isSlowLine ? 0 : 300);
          return openMailbox(...path);
        };
        return folder;
      };
      client.listFolders = async (...options) => {
        // 150 ms is above the 100 ms from which a line counts as slow. On a slow server this step
        // stays fast, so the two cases are told apart.
        await pause(isSlowLine ? 150 : 0);
        return listFolders(...options);
      };
      if (opened > most) client.connect = () => Promise.reject(new Error('Too many connections'));
      return client;
    },
  });
  // Gives one string per folder, such as 'Paging,3,2,1'. They are sorted, since the order of the
  // folders isn't what is tested here.
  const listed = async (context: MailServiceContext) => {
    const { pages } = await listAcrossFolders(context, account, { positions: new Map() });
    return pages.map(({ path, page }) => [path, page?.messages.map(({ uid }) => uid)].join()).toSorted();
  };
  // The comparison with an undelayed listing shows a folder that is lost or listed twice.
  expect(await listed(slow)).toEqual(await listed(context));
  // A slow server makes the list try more connections, even if they are then refused. On a slow
  // line it has to stay with one.
  expect(opened > 1).toBe(!isSlowLine);
});

// Each value is just outside its limit: 100 messages, 300 characters, and a folder name that isn't
// empty.
test.each([
  { options: { limit: 101 }, message: 'Некорректный диапазон писем' },
  { options: { search: { query: 'я'.repeat(301) } }, message: 'Некорректное поле: query' },
  { options: { folder: '' }, message: 'Некорректная почтовая папка' },
])('refuses $options', async ({ options, message }) => {
  await expect(page(options)).rejects.toMatchObject({ message, code: 'VALIDATION' });
});

describe('an unusual server', () => {
  // Lists a folder of a scripted server that is closed on return. The default SELECT answer
  // reports nine messages but no UIDNEXT; a test replaces it by giving its own SELECT.
  const list = async (script: Script, options: ListingOptions) => {
    await using scripted = await startScriptedImap({
      SELECT: '* 9 EXISTS\n* OK [UIDVALIDITY 7] ok\n$ OK',
      ...script,
    });
    const imap = { host: scripted.host, port: scripted.port, secure: true };
    const answer = await listMessages(context, { ...account, imap }, options);
    return { answer, commands: scripted.commands };
  };

  // The third answer lists a match before the refusal. Such a partial result must not be shown as
  // if it were complete.
  test.each([
    { answer: '$ NO [CANNOT] no' },
    { answer: '$ NO [SERVERBUG] no' },
    { answer: '* SEARCH 2\n$ NO [SERVERBUG] stopped half way' },
  ])('a refused search is reported as failed ($answer)', async ({ answer }) => {
    // FETCH would succeed, so the failure can come only from the search.
    const script = { 'UID SEARCH': answer, FETCH: '* 9 FETCH (UID 9)\n$ OK' };
    const listing = list(script, { search: { query: 'счёт' } });
    await expect(listing).rejects.toMatchObject({
      code: 'SEARCH_FAILED',
      message: 'Не удалось получить список писем.',
    });
  });

  test('if one unreadable letter makes the server refuse all, the others are listed with their previews', async () => {
    const known = (uid: number) => `* ${uid} FETCH (UID ${uid} FLAGS ())`;
    const structure = '("text" "plain" NIL NIL NIL "7bit" 6 1)';
    const head = (uid: number) =>
      `* ${uid} FETCH (UID ${uid} BODYSTRUCTURE ${structure} BODY[HEADER.FIELDS (SUBJECT)] "Subject: ${uid}")`;
    const beginning = (uid: number) => `* ${uid} FETCH (UID ${uid} BODY[1]<0> "Text ${uid}")`;
    // Refuses a whole request as soon as it includes the damaged letter. Sequence numbers and UIDs
    // are both 1 to 4 here, so the same function can answer FETCH and UID FETCH.
    const answerTo = (command: string) => {
      // Splits a set such as '1,3:4' into [['1'], ['3', '4']]. A single number then serves as both
      // ends of its range.
      const ranges = (/FETCH (\S+)/.exec(command)?.[1] ?? '').split(',').map((range) => range.split(':'));
      const asked = [1, 2, 3, 4].filter((uid) =>
        ranges.some(([first = '', last = first]) => uid >= Number(first) && uid <= Number(last)),
      );
      // Letter 3 blocks requests for headers and letter 2 those for the text. Other requests,
      // which ask for neither, get UIDs and flags for every letter.
      const [row, damaged] = command.includes('HEADER')
        ? [head, 3]
        : command.includes('PEEK[1]')
          ? [beginning, 2]
          : [known, undefined];
      const isRefused = damaged !== undefined && asked.includes(damaged);
      return isRefused
        ? '$ NO Some messages could not be fetched'
        : [...asked.map((uid) => row(uid)), '$ OK'].join('\n');
    };
    const script = {
      SELECT: '* 4 EXISTS\n* OK [UIDVALIDITY 7] ok\n* OK [UIDNEXT 5] ok\n$ OK',
      FETCH: answerTo,
      'UID FETCH': answerTo,
    };
    const { answer } = await list(script, {});
    // Letter 3 keeps its row without a subject or preview. Letter 2 loses only its preview, as its
    // header could be read.
    expect(answer.messages.map(({ subject, preview }) => [subject, preview])).toEqual([
      ['4', 'Text 4'],
      ['(Без темы)', ''],
      ['2', ''],
      ['1', 'Text 1'],
    ]);
  });

  test('a letter whose attachment name has unescaped quotes is listed', async () => {
    // The quotes around 'new' end the string too early, so the structure breaks the IMAP syntax.
    const file = '("application" "pdf" ("name" "the "new" plan.pdf") NIL NIL "base64" 9 NIL NIL NIL NIL)';
    const row = (uid: number, structure = '') =>
      `* ${uid} FETCH (UID ${uid} FLAGS () ${structure}BODY[HEADER.FIELDS (SUBJECT)] "Subject: ${uid}")`;
    // The general answer holds the broken row next to a good one. A request for message 1 alone
    // gets a row without the structure.
    const script: Script = {
      SELECT: '* 2 EXISTS\n* OK [UIDVALIDITY 7] ok\n* OK [UIDNEXT 3] ok\n$ OK',
      FETCH: `${row(1, `BODYSTRUCTURE ${file} `)}\n${row(2)}\n$ OK`,
      'FETCH 1 ': `${row(1)}\n$ OK`,
    };
    // Previews are turned off, because the script has no answer for the text of the letters.
    const { answer } = await list(script, { headersOnly: true });
    expect(answer.messages).toMatchObject([{ subject: '2' }, { subject: '1', hasAttachments: true }]);
  });

  test("a folder whose counted letters are missing in the answer isn't shown as empty", async () => {
    // SELECT counts nine messages and FETCH returns none, which must be an error and not an empty
    // page.
    await expect(list({ FETCH: '$ OK' }, {})).rejects.toMatchObject({ code: 'SEARCH_FAILED' });
  });

  test('if the server disconnects at one folder, the others are listed', async () => {
    // The connection drops whether the folder is opened for writing or read-only.
    await using scripted = await startScriptedImap({
      LIST: '* LIST () "/" INBOX\n* LIST () "/" Broken\n* LIST () "/" Work\n$ OK',
      'SELECT Broken': 'drop',
      'EXAMINE "Broken"': 'drop',
    });
    const imap = { host: scripted.host, port: scripted.port, secure: true };
    const { pages } = await listAcrossFolders(context, { ...account, imap }, { positions: new Map() });
    // The failed folder keeps its place in the result, just without a page.
    expect(pages.map(({ path, page }) => [path, page !== undefined])).toEqual([
      ['INBOX', true],
      ['Broken', false],
      ['Work', true],
    ]);
  });

  test('without a next UID, the whole folder is searched', async () => {
    const row = '* 1 FETCH (UID 3 FLAGS () RFC822.SIZE 5)';
    // The matches arrive as 3 and 2, not in ascending order, and UID 3 must still come first. UID
    // 2 only shows that there is a next page.
    const script = { 'UID SEARCH': '* SEARCH 3 2\n$ OK', 'UID FETCH': `${row}\n$ OK` };
    const { answer, commands } = await list(script, { limit: 1, search: { unreadOnly: true } });
    expect(answer).toMatchObject({ messages: [{ uid: 3 }], next: { beforeUid: 3, uidValidity: '7' } });
    // The search is sent exactly once and has no UID range.
    expect(commands.filter((command) => command.startsWith('UID SEARCH'))).toEqual(['UID SEARCH UNSEEN']);
  });
});
