/*
 * Exercises the Gmail endpoints by sending requests as a client would, and compares the replies
 * with the mailbox behind them. Most tests build their own services through `connected`, then act
 * from both sides: as the client through `ask`, and as the person's other devices or the service
 * itself by changing `mailbox` and `google` directly. The search cases share one mailbox instead.
 * Several tests also check the list of malformed requests, which separates wrongly formed requests
 * from ordinary refusals.
 */
import { expect, test } from 'vitest';
import { lost } from '../stand-ins/plays.ts';
import { client } from './ask.ts';
import { fillWithSampleMail, plainLetter } from './gmail-sample-mail.ts';
import { createGoogleServices } from './google-services.ts';
import { carryOutChange } from './queued-changes.ts';
import { refusedFor } from './refusals.ts';

const EMAIL = 'anna@gmail.com';

/**
 * Each call creates new services, so quota, request counts, tokens and malformed requests of one
 * test can't influence another.
 */
function connected(options?: Parameters<typeof createGoogleServices>[0]) {
  const google = createGoogleServices(options);
  const mailbox = google.addMailbox(EMAIL);
  const { accessToken } = google.lendToken(EMAIL);
  return { google, mailbox, ask: client(google, 'gmail', accessToken) };
}

test('a mailbox of 20,000 letters is listed newest first, page by page, while letters come and go', async () => {
  // The listing costs 5 units a page, which makes 1,000 for 200 pages. The quota is lifted so that
  // it doesn't interfere.
  const { google, mailbox, ask } = connected({ unitsPerMinute: Number.POSITIVE_INFINITY });
  await fillWithSampleMail(mailbox, { messages: 20_000 });
  // The label gets its id while the mailbox is filled, so it has to be looked up by name.
  const [notices] = mailbox.labels.all().filter(({ name }) => name === 'Уведомления');
  const path = `GET /messages?maxResults=100&labelIds=${notices?.id}&fields=messages(id),nextPageToken`;
  const listed: string[] = [];
  let token = '';
  do {
    const { messages, nextPageToken } = await ask(token ? `${path}&pageToken=${token}` : path);
    listed.push(...messages.map(({ id }: { id: string }) => id));
    // Removes the last letter of the first page, the very one after which the second page has to
    // continue.
    if (!token) mailbox.deleteForever(listed.at(-1) ?? '');
    // Each arrival pushes the list down by one. Pages counted by offset would repeat a letter
    // here.
    mailbox.receive({ source: plainLetter(), labelIds: [notices?.id ?? ''] });
    token = nextPageToken ?? '';
  } while (token);
  // 200 pages of at most 100 letters have room for 20,000 entries, so 20,000 different ids prove
  // that nothing was repeated or skipped.
  expect(new Set(listed).size).toBe(20_000);
  expect(google.countRequests()).toEqual({ 'GET /messages': 200 });
  expect(google.malformed).toEqual([]);
});

/** All searches share one mailbox, because they change nothing. */
const searched = (async () => {
  // The function runs once when the module loads, and every case awaits the same promise.
  const google = connected();
  // The fixed time places the sample letters at known moments, which the case with `after` and
  // `before` relies on.
  await fillWithSampleMail(google.mailbox, { messages: 0, now: new Date('2026-03-05T12:00:00Z') });
  return google;
})();

// The cases come partly in pairs. "Северн" finds nothing although "Северный зал" does, because
// parts of words don't count; "шапку" is found in a letter but not in a subject. Months in
// `Date.UTC` start at 0, so 2 is March, and the range is 11:00 to 11:30 in seconds.
test.each([
  { query: '-in:inbox -in:spam -in:trash -in:drafts has:attachment', found: 0 },
  { query: 'from:"gleb@sever.example" has:attachment', found: 2 },
  { query: 'from:"gleb@sever.example" has:attachment is:starred', found: 1 },
  { query: '"Северный зал"', found: 1 },
  { query: 'Северн', found: 0 },
  { query: 'subject:шапку', found: 0 },
  { query: 'шапку -from:anna', found: 1 },
  {
    query: `after:${Date.UTC(2026, 2, 5, 11) / 1000} before:${Date.UTC(2026, 2, 5, 11, 30) / 1000}`,
    found: 1,
  },
])('the search $query finds $found', async ({ query, found }) => {
  const { ask } = await searched;
  // The default gives the cases that find nothing an array to measure, even if the reply has no
  // `messages`.
  const { messages = [] } = await ask(`GET /messages?q=${encodeURIComponent(query)}`);
  expect(messages).toHaveLength(found);
});

test('a letter is returned with the requested parts and members', async () => {
  const { mailbox, ask } = connected();
  await fillWithSampleMail(mailbox, { messages: 0 });
  const q = encodeURIComponent('subject:"План выставки"');
  const { messages } = await ask(`GET /messages?q=${q}&fields=messages(id)`);
  const path = `GET /messages/${messages[0].id}`;
  const fields = 'id,labelIds,snippet,payload(mimeType,parts(mimeType,filename))';
  // `toEqual` fails on additional members, so this also proves that `fields` removes the rest,
  // such as part ids, headers and bodies.
  expect(await ask(`${path}?format=full&fields=${fields}`)).toEqual({
    status: 200,
    id: messages[0].id,
    labelIds: ['INBOX', 'STARRED'],
    snippet: expect.stringMatching(/^Анна, доброе утро! Собрал всё/),
    payload: {
      mimeType: 'multipart/mixed',
      parts: [
        { mimeType: 'multipart/alternative', filename: '' },
        { mimeType: 'application/pdf', filename: 'План залов.pdf' },
        { mimeType: expect.stringContaining('spreadsheet'), filename: 'Смета.xlsx' },
      ],
    },
  });
  // The raw form must return the source byte for byte.
  const { raw } = await ask(`${path}?format=raw&fields=raw`);
  expect(Buffer.from(raw, 'base64url')).toEqual(mailbox.messages.get(messages[0].id)?.source);
  // An unknown name in `fields` is refused as a whole, even beside a valid one.
  expect(await ask(`${path}?fields=id,sender`)).toMatchObject({
    error: { code: 400, errors: [{ reason: 'invalidParameter' }] },
  });
});

test('a snippet is escaped, and a letter without labels has no list of them', async () => {
  const { mailbox, ask } = connected();
  // The explicit empty list replaces the default labels INBOX and UNREAD.
  const letter = mailbox.receive({ source: plainLetter({ text: `Don't <b> & "c"` }), labelIds: [] });
  const { snippet, labelIds } = await ask(`GET /messages/${letter.id}`);
  // `toEqual` treats an undefined member as absent, so the expected object without `labelIds`
  // passes just when the reply has no list, not when it has an empty one.
  expect({ snippet, labelIds }).toEqual({ snippet: 'Don&#39;t &lt;b&gt; &amp; &quot;c&quot;' });
});

test('the history lists each change once, in pages, until it expires', async () => {
  const { google, mailbox, ask } = connected();
  // The starting point is taken before any change, so the history from here contains exactly what
  // the test does.
  const { historyId: start } = await ask('GET /profile?fields=historyId');
  const letter = mailbox.receive({ source: plainLetter() });
  // STARRED isn't on the letter, so the record below names UNREAD alone.
  await ask(`POST /messages/${letter.id}/modify`, { removeLabelIds: ['UNREAD', 'STARRED'] });
  await ask(`POST /messages/${letter.id}/trash`);
  // Nine more arrivals make twelve records in all: three fill the first page, nine remain for the
  // second.
  for (let count = 0; count < 9; count += 1) mailbox.receive({ source: plainLetter() });
  const path = `GET /history?startHistoryId=${start}`;
  const first = await ask(`${path}&maxResults=3`);
  expect(first.history).toMatchObject([
    { messagesAdded: [{ message: { id: letter.id } }] },
    { labelsRemoved: [{ message: { id: letter.id }, labelIds: ['UNREAD'] }] },
    { labelsAdded: [{ labelIds: ['TRASH'] }] },
  ]);
  const rest = await ask(`${path}&maxResults=25&pageToken=${first.nextPageToken}`);
  expect(rest.history).toHaveLength(9);
  expect(rest.history.at(-1).id).toBe(rest.historyId);
  expect(rest.nextPageToken).toBeUndefined();
  // The filter leaves the first arrival and the nine later ones, without the two label changes.
  expect((await ask(`${path}&historyTypes=messageAdded`)).history).toHaveLength(10);

  google.expirePageTokens();
  // An expired page token gives 400, while an expired starting point gives 404 further down, so a
  // client can tell the two apart.
  expect(await ask(`${path}&pageToken=${first.nextPageToken}`)).toMatchObject({ status: 400 });
  mailbox.history.expire();
  expect(await ask(path)).toMatchObject({ status: 404 });
});

test('label names are unique, and labels below a renamed one keep their names', async () => {
  const { google, ask } = connected();
  const { id } = await ask('POST /labels', { name: 'Проекты' });
  const { id: below } = await ask('POST /labels', { name: 'Проекты/2026' });
  // Names are compared without regard to case. Another label's name is a conflict, the name of a
  // system label an invalid argument.
  expect(await ask('POST /labels', { name: 'ПРОЕКТЫ' })).toMatchObject({ status: 409 });
  expect(await ask('POST /labels', { name: 'inbox' })).toMatchObject({ status: 400 });
  expect(await ask(`PATCH /labels/${id}`, { name: 'Дела' })).toMatchObject({ status: 200, name: 'Дела' });
  expect(await ask(`GET /labels/${below}`)).toMatchObject({ name: 'Проекты/2026' });
  expect(await ask(`DELETE /labels/${id}`)).toEqual({ status: 204 });
  expect(await ask(`DELETE /labels/${id}`)).toMatchObject({ status: 404 });
  // The refusals above concern the state of the labels. None of them counts as a malformed
  // request.
  expect(google.malformed).toEqual([]);
});

test('a letter is sent to all its recipients, and joins a conversation only if its headers and subject match', async () => {
  const { google, mailbox, ask } = connected();
  const boris = google.addMailbox('boris@example.org');
  const more = ['Message-ID: <one@example.org>'];
  // The letter begins the conversation, and its Message-ID is what the reply refers to later.
  const { threadId } = mailbox.receive({ source: plainLetter({ more }) });
  const answer = { to: 'boris@example.org', subject: 'Re: Привет', from: EMAIL };
  const reply = plainLetter({
    ...answer,
    more: ['Bcc: vera@lind.example', 'In-Reply-To: <one@example.org>'],
  });
  const raw = (source: string) => Buffer.from(source).toString('base64url');
  // The request is carried out but its answer never arrives: the client sees a failed fetch, yet
  // the letter is in the thread and delivered. A client can't conclude from such a failure that
  // nothing was sent.
  google.next('POST /messages/send', lost);
  await expect(ask('POST /messages/send', { raw: raw(reply), threadId })).rejects.toThrow('fetch failed');
  expect(mailbox.thread(threadId).map(({ labelIds }) => labelIds)).toEqual([['INBOX', 'UNREAD'], ['SENT']]);
  expect(google.sent).toMatchObject([{ recipients: ['boris@example.org', 'vera@lind.example'] }]);
  const [delivered] = boris.newestFirst();
  // The recipient's copy differs from the sent source by the Bcc line alone.
  expect(String(delivered?.source)).toBe(reply.replace('Bcc: vera@lind.example\r\n', ''));

  // The subject fits and the thread is named, but without In-Reply-To or References the letter
  // begins a conversation of its own.
  const stranger = await ask('POST /messages/send', { raw: raw(plainLetter(answer)), threadId });
  expect(stranger.threadId).not.toBe(threadId);
  expect(await ask('POST /messages/send', { raw: raw(plainLetter({ to: '' })) })).toMatchObject({
    status: 400,
  });
});

test('a queued change names labels by folder paths, and reports missing letters', () => {
  const { mailbox } = connected();
  const [first, second] = [mailbox.labels.add('Проекты'), mailbox.labels.add('Inbox 2')];
  const { id } = mailbox.receive({ source: plainLetter(), labelIds: [first.id, 'TRASH', 'SPAM'] });
  // The folder to remove is given by its path, the label to remove by its id, and `untrash` takes
  // away TRASH. Together with the added folder this leaves one label.
  const change = {
    ids: [id, 'gone'],
    removeLabelIds: ['SPAM'],
    removeFolder: 'Проекты',
    untrash: true as const,
  };
  const addFolder = `@gmail/label/${second.id}`;
  // A missing letter is reported by id and doesn't stop the change for the others.
  expect(carryOutChange(mailbox, 'gmailModify', { ...change, addFolder })).toEqual({ missingIds: ['gone'] });
  expect(mailbox.message(id).labelIds).toEqual([second.id]);
  carryOutChange(mailbox, 'gmailTrash', { ids: [id] });
  expect(mailbox.message(id).labelIds).toEqual([second.id, 'TRASH']);

  mailbox.labels.add('Проекты/2026');
  // Unlike the renaming of a label over the API, moving a folder also renames the labels below it,
  // and both pairs of old and new paths are returned.
  const move = { path: 'Проекты', parentPath: 'Архив дел' };
  expect(carryOutChange(mailbox, 'moveMailFolder', move)).toMatchObject({
    path: 'Архив дел/Проекты',
    renamedPaths: [
      ['Проекты', 'Архив дел/Проекты'],
      ['Проекты/2026', 'Архив дел/Проекты/2026'],
    ],
  });
  // "Inbox 2" already exists, and a difference in case alone doesn't make a new name.
  expect(() => carryOutChange(mailbox, 'createMailFolder', { name: 'inbox 2' })).toThrow(
    expect.objectContaining({ code: 'FOLDER_CONFLICT' }),
  );
});

test('quota, access and Gmail itself can refuse', async () => {
  // A listing costs 5 units, so two use 10 of the 12 and the third would need 15.
  const { google, ask } = connected({ unitsPerMinute: 12 });
  expect(await ask('GET /messages')).toMatchObject({ status: 200 });
  expect(await ask('GET /messages')).toMatchObject({ status: 200 });
  const limited = { status: 403, error: { errors: [{ reason: 'rateLimitExceeded' }] } };
  expect(await ask('GET /messages')).toMatchObject(limited);
  // A minute later the quota is available again, so the next refusals have other causes.
  google.advance(60_000);
  // The refusal applies to all requests until `restore` is called.
  const restore = google.always('*', refusedFor('SERVICE_DISABLED'));
  expect(await ask('GET /labels')).toMatchObject({ error: { details: [{ reason: 'SERVICE_DISABLED' }] } });
  restore();
  expect(await ask('GET /labels')).toMatchObject({ status: 200 });
  google.revokeTokens(EMAIL);
  expect(await ask('GET /labels')).toMatchObject({ status: 401 });
});

// The first case exceeds the maximum page size of 100, and the second uses a parameter that the
// listing doesn't declare.
test.each([
  'GET /messages?maxResults=101',
  'GET /messages?labels=INBOX',
  'GET /messages?q=',
  'GET /history?startHistoryId=0',
  'GET /drafts',
])('%s is reported as malformed', async (route) => {
  const { google, ask } = connected();
  expect(await ask(route)).toMatchObject({ status: 400 });
  // The request is recorded once, besides being answered with 400.
  expect(google.malformed).toHaveLength(1);
});
