/*
 * Tests the listing of folders, inbox refreshes, searches and labels against a simulated Gmail. In
 * most tests `openGmail` supplies a new mailbox, the mail access under test and control over
 * Gmail's answers. Letters are changed through `mailbox`, as if on another device, and the next
 * listing must show the effect. `countRequests` reports the requests since its previous call, so a
 * call without an expectation only resets the count.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { openGmail } from '../../tests/google-services/gmail-computer.ts';
import { plainLetter } from '../../tests/google-services/gmail-sample-mail.ts';
import { refusedFor } from '../../tests/google-services/refusals.ts';
import { nowAndThen, onlyFor, refused } from '../../tests/stand-ins/plays.ts';
import type { ListingOptions } from '../mail/access/mail-access.ts';

// Two tests replace the clock, and the others need the real one.
afterEach(() => {
  vi.useRealTimers();
});

/** The options that the page uses to list the inbox. */
const inbox = (gmailHistoryId: string | null = null): ListingOptions => ({
  folder: 'INBOX',
  inboxStatus: true,
  gmailHistoryId,
});
/**
 * Subjects count from 1 in every call, so letters from separate calls can share a subject. The
 * apostrophe in the text must reach the preview unchanged.
 */
const receiveMany = (mailbox: ReturnType<typeof openGmail>['mailbox'], count: number) =>
  Array.from({ length: count }, (_, index) =>
    mailbox.receive({ source: plainLetter({ subject: `Письмо ${index + 1}`, text: `Don't ${index + 1}` }) }),
  );

test('the inbox is listed newest first, and a refresh with nothing new is one request', async () => {
  const { google, mailbox, mail, account } = openGmail();
  receiveMany(mailbox, 25);
  const page = await mail.listMessages(account, inbox());
  expect(page).toMatchObject({ reset: false, inboxUnread: 25 });
  // Only listed letters get numbers. The page holds the newest 20 of 25, so letter 25 has uid 20
  // and letter 6 has uid 1.
  expect(page.messages.map(({ uid }) => uid)).toEqual(Array.from({ length: 20 }, (_, index) => 20 - index));
  expect(page.messages[0]).toMatchObject({
    id: 'anna:INBOX:20',
    subject: 'Письмо 25',
    preview: "Don't 25",
    read: false,
    from: { name: 'Борис', address: 'boris@example.org' },
  });
  // The profile request supplies the history id from which the next refresh starts.
  expect(google.countRequests()).toEqual({
    'GET /profile': 1,
    'GET /messages': 1,
    'GET /messages/{id} full': 20,
    'GET /labels/{id}': 1,
  });
  const refreshed = await mail.listMessages(account, inbox(page.gmailHistoryId));
  expect(refreshed).toMatchObject({ messages: [], observed: [], gmailHistoryDelta: true });
  expect(google.countRequests()).toEqual({ 'GET /history': 1 });

  const { next } = page;
  if (!next) throw new Error('There is a second page');
  // Without a history id, a position simply continues the list, here with the five letters that
  // didn't fit.
  const rest = await mail.listMessages(account, { folder: 'INBOX', position: next, inboxStatus: true });
  expect(rest.messages.map(({ subject }) => subject)).toEqual([5, 4, 3, 2, 1].map((n) => `Письмо ${n}`));
  expect(rest.next).toBeNull();
});

// The three known letters have uids 1 to 3. One changes its flags, one goes to the trash and one
// is deleted, so the first is reported with its new state and the others as missing.
test('a refresh returns new letters and reports changed and deleted ones', async () => {
  const { mailbox, mail, account } = openGmail();
  const [first, second, third] = receiveMany(mailbox, 3);
  if (!first || !second || !third) throw new Error('Three letters have arrived');
  const { gmailHistoryId } = await mail.listMessages(account, inbox());
  mailbox.changeLabels(first, ['STARRED'], ['UNREAD']);
  mailbox.changeLabels(second, ['TRASH']);
  mailbox.deleteForever(third.id);
  receiveMany(mailbox, 1);
  // This letter comes and goes between two listings. Nobody has seen it, so it must be neither in
  // `messages` nor in `observed`; `toMatchObject` also compares the lengths of arrays.
  mailbox.deleteForever(receiveMany(mailbox, 1)[0]?.id ?? '');
  const refreshed = await mail.listMessages(account, inbox(gmailHistoryId));
  expect(refreshed).toMatchObject({
    messages: [{ subject: 'Письмо 1', uid: 4 }],
    observed: [
      { uid: 1, read: true, starred: true },
      { uid: 2, missing: true },
      { uid: 3, missing: true },
    ],
  });
  // The letter kept its INBOX label in the trash, so the removal of TRASH is the only sign of its
  // return. It comes back under its old uid.
  mailbox.changeLabels(second, [], ['TRASH']);
  const restored = await mail.listMessages(account, inbox(refreshed.gmailHistoryId));
  expect(restored.messages).toMatchObject([{ uid: 2 }]);
});

// In both cases the changes can't be delivered as a refresh, so a full page follows. `reset` tells
// the caller to replace its list instead of adding to it.
test.each([
  [
    'more has changed than a page holds',
    (gmail: ReturnType<typeof openGmail>) => receiveMany(gmail.mailbox, 61),
  ],
  [
    'Gmail has forgotten its history',
    ({ mailbox }: ReturnType<typeof openGmail>) => mailbox.history.expire(),
  ],
])('the inbox is reloaded when %s', async (_, change) => {
  const gmail = openGmail();
  const { mail, account, mailbox } = gmail;
  receiveMany(mailbox, 1);
  const { gmailHistoryId } = await mail.listMessages(account, inbox());
  change(gmail);
  const page = await mail.listMessages(account, inbox(gmailHistoryId));
  // The new history id must be the current one, or the next refresh would start from the position
  // that has just failed.
  expect(page).toMatchObject({ reset: true, gmailHistoryId: String(mailbox.history.current()) });
  expect(page.messages.length).toBeGreaterThan(0);
});

test('a rate limit is respected until the time given by Gmail, and the last page is shown meanwhile', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { google, mailbox, mail, account } = openGmail();
  receiveMany(mailbox, 1);
  const page = await mail.listMessages(account, inbox());
  const restore = google.always('*', refusedFor('rateLimitExceeded', 429, { 'Retry-After': '600' }));
  // The cached page is fresh for 60 seconds. After 61, Gmail is asked again and refuses, so the
  // pause lasts until second 661.
  vi.advanceTimersByTime(61_000);
  const limited = { offline: true, error: { code: 'GMAIL_API_RATE' }, messages: page.messages };
  expect(await mail.listMessages(account, inbox())).toMatchObject(limited);
  restore();
  google.countRequests();
  // At second 122 the page is too old for normal use, but during a pause it may be up to 300
  // seconds old.
  vi.advanceTimersByTime(61_000);
  expect(await mail.listMessages(account, inbox())).toMatchObject(limited);
  const refresh = () => mail.listMessages(account, inbox(page.gmailHistoryId));
  // A refresh asks for changes since a known state, which a cached page can't answer. It fails
  // without a request to Gmail.
  await expect(refresh()).rejects.toMatchObject({ code: 'GMAIL_API_RATE' });
  expect(google.countRequests()).toEqual({});
  // 61 + 61 + 540 = 662 seconds, just after the end of the pause.
  vi.advanceTimersByTime(540_000);
  expect(await refresh()).toMatchObject({ gmailHistoryDelta: true });
});

test('after the clock is set back, a rate limit and a cached page last no longer than before', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { google, mailbox, mail, account } = openGmail();
  const page = await mail.listMessages(account, inbox());
  google.next('*', refusedFor('rateLimitExceeded', 429, { 'Retry-After': '60' }));
  const refresh = () => mail.listMessages(account, inbox(page.gmailHistoryId));
  await expect(refresh()).rejects.toMatchObject({ code: 'GMAIL_API_RATE' });
  // Judged by its end alone, the one-minute pause would now last a day longer.
  vi.setSystemTime(Date.now() - 86_400_000);
  receiveMany(mailbox, 1);
  expect((await refresh()).messages).toHaveLength(1);
  // The cached page dates from when the inbox was empty. One letter here shows that the page
  // wasn't used again.
  expect((await mail.listMessages(account, inbox())).messages).toHaveLength(1);
});

// Reads are repeated, so occasional refusals cost no letter. One that fails every time is left
// out, and the other 19 are still listed.
test("a busy Gmail is asked again, and a letter that it fails to return doesn't hide the others", async () => {
  const { google, mailbox, mail, account } = openGmail();
  const [first] = receiveMany(mailbox, 20);
  google.always('GET /messages/{id}', nowAndThen(6, [refused(503), refusedFor('rateLimitExceeded', 429)]));
  const page = await mail.listMessages(account, inbox());
  expect(page.messages).toHaveLength(20);

  const restore = google.always('GET /messages/{id}', onlyFor([first?.id ?? ''], refused(500)));
  google.advance(120_000);
  // Pauses and cached pages are kept per account, so another account id starts without either.
  const lacking = await mail.listMessages({ ...account, id: 'other' }, inbox());
  expect(lacking.messages).toHaveLength(19);
  restore();
  // An incomplete page has no history id, because the history would never mention the absent
  // letter. The next listing therefore loads a full page, which now has all 20.
  const whole = await mail.listMessages({ ...account, id: 'other' }, inbox(lacking.gmailHistoryId ?? null));
  expect(whole.messages).toHaveLength(20);
});

test('a letter that Gmail fails to return hides neither its folder nor new letters', async () => {
  const { google, mailbox, mail, account } = openGmail();
  const [kept] = receiveMany(mailbox, 3);
  if (!kept) throw new Error('A letter is needed');
  const { messages, gmailHistoryId } = await mail.listMessages(account, inbox());
  receiveMany(mailbox, 1);
  mailbox.changeLabels(kept, ['STARRED']);
  // The starred letter is among the changes but can't be read. The refresh gives way to a full
  // page with the other two old letters and the new one.
  google.always('GET /messages/{id}', onlyFor([kept.id], refused(500)));
  const [refreshed, verified] = await Promise.all([
    mail.listMessages(account, inbox(gmailHistoryId)),
    mail.listMessages(account, { folder: 'INBOX', verifyMessages: messages }),
  ]);
  // Only two of the three earlier letters are observed. The state of the third is unknown, and
  // calling it missing would hide a letter that still exists.
  expect([refreshed.messages, verified.messages, verified.observed]).toMatchObject([
    { length: 3 },
    { length: 3 },
    { length: 2 },
  ]);
});

// Even a change that ends in an error may have reached Gmail, so the cached page can't be relied
// on.
test('the inbox is reloaded after a change by the user, even a refused one', async () => {
  const { google, mailbox, mail, account } = openGmail();
  receiveMany(mailbox, 2);
  const { messages } = await mail.listMessages(account, inbox());
  const refuse = async () => Promise.reject(new Error('refused'));
  const input = { folder: 'INBOX', uid: messages[0]?.uid ?? 0, read: true };
  await expect(
    mail.executeQueuedMutation(account, { operation: 'updateFlags', input }, refuse),
  ).rejects.toThrow('refused');
  google.countRequests();
  // Moments after the first listing, the cache would normally answer this without a request for
  // messages.
  await mail.listMessages(account, inbox());
  expect(google.countRequests()).toMatchObject({ 'GET /messages': 1 });
});

test('concurrent requests for the inbox are sent to Gmail once', async () => {
  const { google, mailbox, mail, account } = openGmail();
  receiveMany(mailbox, 1);
  const [one, other] = await Promise.all([1, 2].map(() => mail.listMessages(account, inbox())));
  // Both callers get the very same object, because the second joins the request that is still
  // running. Calls with an abort signal would not be shared.
  expect(one).toBe(other);
  expect(google.countRequests()).toMatchObject({ 'GET /messages': 1 });
});

// A label gets its name as path only if that path is valid and still free. The user's own
// "Archive" clashes with the system folder and the tab makes a path invalid, so both get a path
// made from the label id but keep their name. A parent is given only if it exists as a folder,
// which «Дом» does not.
test('labels are shown as folders nested by name, whatever characters they contain', async () => {
  const { mailbox, mail, account } = openGmail();
  for (const name of ['Проекты', 'Проекты/Выставка 2026', 'Дом/Ремонт', 'Archive', 'Таб\tуляция'])
    mailbox.labels.add(name);
  const [, , , clash, hostile] = mailbox.labels.all().filter(({ type }) => type === 'user');
  const folders = await mail.listFolders(account);
  expect(folders.map(({ path, name, parentPath }) => [path, name, parentPath])).toEqual([
    ...['INBOX', 'Sent', 'Archive', 'Trash', 'Junk', 'Drafts'].map((path) => [path, path, undefined]),
    ['Проекты', 'Проекты', undefined],
    ['Проекты/Выставка 2026', 'Выставка 2026', 'Проекты'],
    ['Дом/Ремонт', 'Ремонт', undefined],
    [`@gmail/label/${clash?.id}`, 'Archive', undefined],
    [`@gmail/label/${hostile?.id}`, 'Таб\tуляция', undefined],
  ]);
});

/**
 * Built once and only read by the cases below. The second letter is in the inbox and unread by
 * default. The third and fourth lack the labels that would keep them out of the archive, and the
 * fifth is in the trash despite its INBOX label.
 */
const searched = (() => {
  const gmail = openGmail();
  const day = (date: number) => new Date(Date.UTC(2026, 2, date));
  gmail.mailbox.fill([
    { source: plainLetter({ subject: 'Смета' }), receivedAt: day(1), labelIds: ['INBOX', 'STARRED'] },
    { source: plainLetter({ subject: 'Шапка', from: 'vera@lind.example' }), receivedAt: day(2) },
    { source: plainLetter({ subject: 'Старое' }), receivedAt: day(3), labelIds: [] },
    { source: plainLetter({ subject: 'Важное' }), receivedAt: day(4), labelIds: ['STARRED'] },
    { source: plainLetter({ subject: 'Лишнее' }), receivedAt: day(5), labelIds: ['INBOX', 'TRASH'] },
  ]);
  return gmail;
})();
/**
 * Exactly the time when the second letter arrived, so the limit itself is included.
 */
const since = new Date('2026-03-02');

// The cases also cover a folder name in lower case, spaces around a search word, and a stray quote
// in an address, which must find nothing instead of changing the search.
test.each<[string, ListingOptions, string[]]>([
  ['the archive', { folder: 'Archive' }, ['Важное', 'Старое']],
  ['starred letters of the archive', { folder: 'archive', search: { starredOnly: true } }, ['Важное']],
  ['the trash', { folder: 'Trash' }, ['Лишнее']],
  ['a word in all mail', { folder: '@gmail/all', search: { query: ' лишнее ' } }, ['Лишнее']],
  ['one sender', { folder: 'INBOX', search: { exactSender: 'Vera@"lind.example' } }, []],
  ['one sender in the inbox', { folder: 'INBOX', search: { exactSender: 'vera@lind.example' } }, ['Шапка']],
  ['a sender among the filters', { folder: 'INBOX', search: { from: 'vera@lind.example' } }, ['Шапка']],
  ['the last days', { folder: 'INBOX', search: { since } }, ['Шапка']],
  ['unread letters', { folder: 'INBOX', search: { unreadOnly: true } }, ['Шапка']],
])('a list of %s contains exactly these letters', async (_, options, subjects) => {
  const { messages } = await searched.mail.listMessages(searched.account, options);
  expect(messages.map(({ subject }) => subject)).toEqual(subjects);
});

test('all folders form one list, grouped by label, which also reports the state of earlier messages', async () => {
  const { mailbox, mail, account } = openGmail();
  const [work, home] = ['Работа', 'Archive'].map((name) => mailbox.labels.add(name).id);
  if (!work || !home) throw new Error('Two labels are there');
  // One letter with three labels is listed three times, each time with the same uid. The trashed
  // one appears only in Trash, although it keeps SENT and a label of the user.
  const letter = mailbox.receive({ source: plainLetter(), labelIds: ['INBOX', work, home] });
  const trashed = mailbox.receive({ source: plainLetter(), labelIds: ['SENT', work, 'TRASH'] });
  const list = async (verifyMessages: MessageSummary[] = []) => {
    const { pages } = await mail.listAcrossFolders(account, {
      verifyMessages,
      groupByFolder: true,
      positions: new Map(),
    });
    return pages[0]?.page;
  };
  const page = await list();
  expect(page?.messages.map(({ folder, folderName, uid }) => [folder, folderName, uid])).toEqual([
    ['Trash', undefined, 2],
    ['INBOX', undefined, 1],
    ['Работа', undefined, 1],
    [`@gmail/label/${home}`, 'Archive', 1],
  ]);
  mailbox.changeLabels(letter, [], [work]);
  mailbox.deleteForever(trashed.id);
  // The earlier entries are checked one by one, each against its own folder: the same letter is
  // missing from the label it lost and still present in the two others.
  const { observed } = (await list(page?.messages)) ?? {};
  expect(observed?.map(({ folder, missing }) => [folder, missing])).toEqual([
    ['Trash', true],
    ['INBOX', undefined],
    ['Работа', true],
    [`@gmail/label/${home}`, undefined],
  ]);
});

test('a letter deleted elsewhere disappears from the folders whose labels it keeps', async () => {
  const { mailbox, mail, account } = openGmail();
  const letter = mailbox.receive({ source: plainLetter(), labelIds: ['SENT'] });
  const { messages } = await mail.listMessages(account, { folder: 'Sent' });
  // The SENT label remains, so a check for the folder's label alone would still find the letter
  // here.
  mailbox.changeLabels(letter, ['TRASH']);
  const again = await mail.listMessages(account, { folder: 'Sent', verifyMessages: messages });
  expect(again).toMatchObject({ messages: [], observed: [{ uid: 1, missing: true }] });
});

test('a label deleted elsewhere during its listing is reported as a missing folder', async () => {
  const { mailbox, mail, account } = openGmail();
  const { id } = mailbox.labels.add('Дела');
  mailbox.fill([1, 2].map(() => ({ source: plainLetter(), labelIds: [id] })));
  // With one letter per page, the label can be deleted between the two pages.
  const options = { folder: 'Дела', limit: 1 };
  const { next } = await mail.listMessages(account, options);
  if (!next) throw new Error('There is a second page');
  mailbox.deleteLabel(id);
  const listing = mail.listMessages(account, { ...options, position: next });
  await expect(listing).rejects.toMatchObject({ code: 'FOLDER_MISSING' });
});

test('after an expired page position the folder is listed from the top', async () => {
  const { google, mailbox, mail, account } = openGmail();
  receiveMany(mailbox, 3);
  const options = { folder: 'INBOX', limit: 2 };
  const { next } = await mail.listMessages(account, options);
  if (!next) throw new Error('There is a second page');
  google.expirePageTokens();
  // An expired token and a changed `uidValidity` both make a position useless. Either way the
  // caller gets the first page again, with `reset` set so that it replaces its list.
  for (const position of [next, { ...next, uidValidity: '5' }]) {
    const page = await mail.listMessages(account, { ...options, position });
    expect(page).toMatchObject({ reset: true, messages: [{ uid: 2 }, { uid: 1 }] });
  }
});
