/*
 * Tests how a mail page shows and changes a simulated Gmail mailbox that is also copied to a local
 * archive. `openPage` connects the parts: the page queues a change, `enqueueMutation` applies it
 * to the mailbox, and the tests compare the page's lists or the mailbox's labels. Each test holds
 * its program with `await using`, so everything is stopped even when an expectation fails.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CursorListing, MailAction } from '../../shared/mail/listing.ts';
import { wholeCopy } from '../../tests/archive/archive-status.ts';
import { openTestArchive } from '../../tests/archive/test-archive.ts';
import { openGmail } from '../../tests/google-services/gmail-computer.ts';
import { plainLetter } from '../../tests/google-services/gmail-sample-mail.ts';
import { carryOutChange } from '../../tests/google-services/queued-changes.ts';
import { openMailPage } from '../../tests/mail-page.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { createLocalArchive } from '../archive/local-archive.ts';
import type { MutationResult } from '../changes/mail-mutation.ts';
import type { MailAccess } from '../mail/access/mail-access.ts';
import { createMailboxRoutes } from '../mailbox/mailbox-route.ts';

const OWN = ['Дела', 'Дом'];

/** A page with a connected Gmail mailbox whose letters are all in the local archive. */
async function openPage(letters: readonly string[][]) {
  const gmail = openGmail({ unitsPerMinute: Number.POSITIVE_INFINITY });
  const { mailbox, account } = gmail;
  const own = new Map(OWN.map((name) => [name, mailbox.labels.add(name).id]));
  const ids = letters.map((labels, index) => {
    // The user's own labels are given by name and turned into ids here; system labels such as
    // INBOX pass through unchanged.
    const labelIds = labels.map((label) => own.get(label) ?? label);
    // The subject is the letter's index. Letter 0 is received first, so a list with the newest
    // first shows '1' before '0'.
    return mailbox.receive({ source: plainLetter({ subject: String(index) }), labelIds }).id;
  });
  const store = createProfileInMemory({ accounts: [account] });
  const signIn = { accessToken: async () => '', refuseToken: async () => {} };
  const routes = createMailboxRoutes({
    load: store.load,
    // A Gmail account must not reach this route, and a rejection makes such a call visible.
    directMail: () => () => Promise.reject(new Error('Nobody speaks IMAP here.')),
    mailOAuth: signIn,
    microsoftOAuth: signIn,
    cloudMail: {
      getAccessToken: async () => '',
      async enqueueMutation(_account, _id, operation, [input]) {
        const result = carryOutChange(mailbox, operation, input as object);
        // Like Gmail: a trashed message loses INBOX and keeps its other labels.
        const { ids } = input as { ids: string[] };
        if (operation === 'gmailTrash')
          for (const id of ids) mailbox.changeLabels(mailbox.message(id), [], ['INBOX']);
        return result as MutationResult;
      },
    },
    gatewayMail: {},
    gmailMail: async () => gmail.mail,
    onArrival() {},
  });
  const imap = await openTestArchive();
  const stored = await openTestArchive({ orderByDate: true });
  const localArchive = createLocalArchive({
    ...store,
    current: () => ({ accounts: [account] }),
    archive: imap.archive,
    gmailArchive: stored.archive,
    gmail: gmail.archiveSource,
    remoteMail: routes.remoteMail,
    archiveChanged() {},
  });
  // The copy has to be complete before the page opens, or the lists could depend on how far it had
  // come.
  localArchive.sync.start();
  await wholeCopy(localArchive.sync);
  const page = openMailPage(store, {} as MailAccess, { ...routes, localArchive });
  return {
    ...{ page, account, mailbox, requests: gmail.google.countRequests },
    // Gives labels in the order the letters were passed in, with names instead of ids and sorted,
    // so that they can be compared directly with the input.
    labels: () =>
      ids.map((id) =>
        mailbox
          .message(id)
          .labelIds.map((label) => [...own].find(([, ownId]) => ownId === label)?.[0] ?? label)
          .toSorted(),
      ),
    async [Symbol.asyncDispose]() {
      // The users of a part stop before the part itself: first the queue, then the archive's
      // copying, then Gmail, and the two stores last.
      await page.queue.stop();
      await localArchive.stop();
      await gmail.close();
      for (const archive of [imap, stored]) await archive[Symbol.asyncDispose]();
    },
  };
}

test.each<{ folder: string; change: Pick<MailAction, 'action' | 'destination'> }>([
  { folder: 'Дела', change: { action: 'trash' } },
  { folder: 'Дела', change: { action: 'archive' } },
  { folder: 'Дела', change: { action: 'spam' } },
  { folder: 'Дела', change: { action: 'move', destination: 'Дом' } },
  { folder: 'INBOX', change: { action: 'move', destination: 'Дела' } },
  { folder: 'INBOX', change: { action: 'trash' } },
])("undoing $change.action from $folder restores each letter's labels", async ({ folder, change }) => {
  // Letters 1, 2 and 3 carry Дела, and letters 0, 2 and 3 carry INBOX. From either folder the
  // change thus meets letters with one label and with several, while one letter stays outside.
  const before = [['INBOX'], ['Дела'], ['Дела', 'INBOX'], ['Дела', 'INBOX', 'Дом']].map((one) =>
    one.toSorted(),
  );
  await using program = await openPage(before);
  const { page, account, labels } = program;
  // Changes reach the mailbox through the queue, so its labels may be compared only when nothing
  // is pending. A failed change keeps this from passing.
  const isDone = () => expect.poll(page.status).toEqual({ pending: 0, failed: 0 });
  const letters = await page.list(account, folder);
  const results = await page.batchMessages(letters.map((summary) => ({ ...summary, ...change, summary })));
  await isDone();
  // Without this check, a change that did nothing would also pass the comparison after the undo.
  expect(labels()).not.toEqual(before);
  await page.batchMessages(results.flatMap(({ undo }) => undo ?? []));
  await isDone();
  expect(labels()).toEqual(before);
});

test("a letter deleted in one folder can't be moved from another", async () => {
  await using program = await openPage([['Дела', 'INBOX'], ['INBOX']]);
  const { page, account } = program;
  // With the queue stopped, the deletion doesn't reach the mailbox. The lists below must therefore
  // take it from the page's own waiting changes.
  await page.queue.stop();
  const [letter] = await page.list(account, 'Дела');
  if (!letter) throw new Error('The letter is there');
  const subjects = async (folder: string) => (await page.list(account, folder)).map(({ subject }) => subject);
  expect(await subjects('INBOX')).toEqual(['1', '0']);
  // Letter 0 is deleted from Дела but also has INBOX, so it must disappear from there too and
  // appear once in Trash.
  const [result] = await page.batchMessages([{ ...letter, action: 'trash', summary: letter }]);
  expect([await subjects('INBOX'), await subjects('Trash')]).toEqual([['1'], ['0']]);
  await page.batchMessages(result?.undo ? [result.undo] : []);
  expect([await subjects('INBOX'), await subjects('Trash')]).toEqual([['1', '0'], []]);
});

test('what another device changes just after an own change is shown two minutes later', async () => {
  await using program = await openPage([['INBOX', 'UNREAD'], ['INBOX']]);
  const { page, account, mailbox, requests } = program;
  let known: Pick<CursorListing, 'gmailHistory'> = {};
  const refresh = async () => {
    const query = { accountId: account.id, cursor: {}, preferLive: true, ...known };
    const { messages, observed = [], gmailHistory } = await page.listMessages(query);
    // Each refresh passes on the history from the one before, and newer entries replace older
    // ones.
    known = { gmailHistory: { ...known.gmailHistory, ...gmailHistory } };
    return [...messages, ...observed].map(({ uid, read }) => `${uid} ${read ? 'read' : 'unread'}`);
  };
  // Sets the starting point in the history, before the page makes its own change.
  await refresh();
  const [, letter] = await page.list(account, 'INBOX');
  // `letter` and `first` are the same message: it was received first, so it comes second in a list
  // with the newest first.
  const [first] = mailbox.messages.values();
  if (!letter || !first) throw new Error('There are two letters');
  await page.updateMessage({ ...letter, read: true, summary: letter });
  await expect.poll(page.status).toEqual({ pending: 0, failed: 0 });
  await refresh();
  // An own change alone isn't asked for again.
  requests();
  await refresh();
  // The earlier `requests()` call cleared the count, so this covers one refresh: a look at the
  // history and no request for a message.
  expect(requests()).toEqual({ 'GET /history': 1 });
  mailbox.changeLabels(first, ['UNREAD'], []);
  // The other device has made the letter unread again, but the page's own recent change still
  // decides what is shown.
  expect(await refresh()).toEqual([`${letter.uid} read`]);

  // Only `Date` is replaced, so real timers keep running. The clock jumps 120,000 ms, which is two
  // minutes, and the test needn't wait.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 120_000 });
  onTestFinished(() => void vi.useRealTimers());
  expect(await refresh()).toEqual([`${letter.uid} unread`]);
});
