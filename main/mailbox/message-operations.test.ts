/*
 * Tests what the page shows while changes wait, and what the server holds once they are sent. Most
 * tests fill a simulated mailbox, act through the page, check the lists and counts, then call
 * `goOnline` and compare again. The profile is in memory and the clock is faked, so a waiting
 * change moves on only when a test advances the time. Errors thrown for an empty list only narrow
 * the types and stop a test that was set up wrongly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MailAction, MailListQuery } from '../../shared/mail/listing.ts';
import { type MessageSummary, messagePlace } from '../../shared/mail/message.ts';
import { UserError } from '../../shared/user-error.ts';
import { openMailPage } from '../../tests/mail-page.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { SimulatedMailbox } from '../../tests/simulated-mailbox.ts';
import { testAccount } from '../../tests/test-account.ts';
import type { MailAccess } from '../mail/access/mail-access.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const account = { ...testAccount(user, { host: 'localhost', port: 993 }), id: 'a' };

/** The page for one mailbox, whose server accepts changes only after `goOnline`. */
function openMailbox(others: Parameters<typeof openMailPage>[2] = {}) {
  const mailbox = new SimulatedMailbox(account);
  mailbox.takesChanges = false;
  const store = createProfileInMemory({ accounts: [account] });
  const page = openMailPage(store, mailbox as unknown as MailAccess, others);
  async function goOnline() {
    mailbox.takesChanges = true;
    page.queue.serverAnswered(account);
    // The queue's timers run on the fake clock, so the time is moved in steps of 250 ms until
    // nothing is pending. A refused change counts as failed, not as pending, and therefore ends
    // the loop too.
    while ((await page.status()).pending > 0) await vi.advanceTimersByTimeAsync(250);
  }
  const { status } = page;
  return { mailbox, store, page, goOnline, status, list: (folder: string) => page.list(account, folder) };
}

/**
 * Reduces a listed message to its reference, so the operation gets no subject or flags from the
 * list.
 */
const refOf = (message: MessageSummary) => ({ accountId: message.accountId, ...messagePlace(message) });

beforeEach(() => {
  // Only these functions are faked. Others, such as `setImmediate`, keep running in real time, so
  // code that waits for them isn't stuck.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] });
});
afterEach(() => {
  vi.useRealTimers();
});

test('an opened message counts as read at once, in its folder and in the counts', async () => {
  const { mailbox, page, list, goOnline } = openMailbox();
  mailbox.add('INBOX', ['первое', 'второе']);
  // Lists start with the newest letter, which is the one added last, here 'второе'.
  const [newest] = await list('INBOX');
  if (!newest) throw new Error('The inbox is empty.');
  // `listedRead: false` says that the list showed the letter as unread, which is what makes
  // opening it submit a change.
  expect(await page.readMessage({ ...newest, listedRead: false })).toMatchObject({
    text: 'второе',
    read: true,
  });
  expect((await list('INBOX')).map(({ read }) => read)).toEqual([true, false]);
  // The profile has no account 'gone', and the answer leaves it out instead of failing.
  expect(await page.getInboxUnreadCounts(['a', 'gone'])).toEqual({ a: 1 });
  expect((await page.listFolders('a'))[0]?.unread).toBe(1);
  await goOnline();
  // The simulated folder keeps its letters in the order of adding, so the flags are the reverse of
  // the list above: 'первое' is unread and 'второе' is read.
  expect(mailbox.folders.get('INBOX')?.messages.map(({ read }) => read)).toEqual([false, true]);
  expect(await page.getInboxUnreadCounts(['a'])).toEqual({ a: 1 });
});

test('in a folder without flags, opening a letter shows no error, but setting a flag does', async () => {
  const accountsChanged = vi.fn();
  const { mailbox, page, list, goOnline, status } = openMailbox({ accountsChanged });
  mailbox.add('INBOX', ['первое']);
  // Replaces the mailbox's own method, so the server refuses each flag change even when it is
  // online.
  mailbox.updateFlags = async () => {
    throw new UserError('Сервер не изменил флаг письма', { code: 'FLAG_FAILED' });
  };
  const [message] = await list('INBOX');
  if (!message) throw new Error('The inbox is empty.');
  // Opening submits the flag as a change that may fail quietly, so the refusal leaves no failure
  // behind.
  await page.readMessage({ ...message, listedRead: false });
  await goOnline();
  expect(await status()).toEqual({ pending: 0, failed: 0 });
  // The page has shown the letter as read.
  expect(accountsChanged).toHaveBeenCalledWith('a');
  // The same flag on the same letter, but now requested directly, so the refusal has to be
  // reported.
  await page.updateMessage({ ...refOf(message), read: true });
  await goOnline();
  expect(await status()).toMatchObject({ pending: 0, failed: 1 });
});

test('a new list cancels the previous one at once, also on its server', async () => {
  const { mailbox, page } = openMailbox();
  mailbox.add('INBOX', ['первое']);
  const given: (AbortSignal | undefined)[] = [];
  const { listMessages } = mailbox;
  mailbox.listMessages = async (...[account, options, signal]: Parameters<MailAccess['listMessages']>) => {
    given.push(signal);
    // A search gets a promise that never settles, so it can end only by being cancelled. A plain
    // list is answered as usual.
    return options.search?.query ? new Promise(() => {}) : listMessages.call(mailbox, account, options);
  };
  const ask = (query: MailListQuery) => page.listMessages({ cursor: {}, preferLive: true, ...query });
  // The handler is attached at once, because the rejection comes while the test is still waiting
  // for another list.
  const search = ask({ query: 'смета' }).catch(() => 'given up');
  const ofSender = ask({ query: 'смета', exactSender: 'olga@example.test' });
  expect((await ask({})).messages).toHaveLength(1);
  expect(await search).toBe('given up');
  // The signals are in the order of the calls: the plain search is cancelled, while the search
  // with `exactSender` and the newest list go on.
  expect(given.map((signal) => signal?.aborted)).toEqual([true, false, false]);
  // The string counts as settled from the start, so it wins only if the sender's search is still
  // waiting. A search that had already settled would win, as it comes first.
  expect(await Promise.race([ofSender, 'still collecting'])).toBe('still collecting');
});

test('a moved message can be read, starred and moved back at its new place', async () => {
  const { mailbox, page, list, goOnline, status } = openMailbox();
  mailbox.add('INBOX', ['счёт']);
  mailbox.add('Архив', [], '\\Archive');
  await page.listFolders('a');
  const [message] = await list('INBOX');
  if (!message) throw new Error('The inbox is empty.');
  // The archive action names no destination, so the folder marked with `\Archive` has to be found
  // for it.
  const [moved] = await page.batchMessages([{ ...message, action: 'archive', summary: message }]);
  const [archived] = await list('Архив');
  if (!archived || !moved?.undo) throw new Error('The message is not in the archive.');
  // The server hasn't made the move yet, so the letter has the UIDVALIDITY '0' at its new place.
  // Its text must still be found at the old one.
  expect(await page.readMessage(archived)).toMatchObject({ text: 'счёт', folder: 'Архив', uidValidity: '0' });
  await page.updateMessage({ ...refOf(archived), starred: true });
  // This undo was returned before the letter was starred, yet the star has to come back to the
  // inbox with the letter.
  await page.batchMessages([moved.undo]);
  expect(await list('Архив')).toEqual([]);
  expect(await list('INBOX')).toMatchObject([{ subject: 'счёт', read: true, starred: true }]);
  await goOnline();
  expect(await status()).toEqual({ pending: 0, failed: 0 });
  // The server must end up with both flags on the letter, although they were set at two different
  // places.
  expect(mailbox.folders.get('INBOX')?.messages).toMatchObject([{ name: 'счёт', read: true, starred: true }]);
});

test('the counts of every folder match its list, before and after the server applies changes', async () => {
  const { mailbox, page, list, goOnline } = openMailbox();
  mailbox.add('INBOX', ['один', 'два', 'три']);
  mailbox.add('Дела');
  const counts = async () =>
    (await page.listFolders('a')).map(({ path, total, unread }) => [path, total, unread]);
  expect(await counts()).toEqual([
    ['INBOX', 3, 3],
    ['Дела', 0, 0],
  ]);
  const [three, two] = await list('INBOX');
  if (!three || !two) throw new Error('The inbox is empty.');
  await page.moveMessage({ ...three, destination: 'Дела', summary: three });
  await page.moveMessage({ ...two, destination: 'Дела', summary: two });
  // Renames the folder while two moves into it are still waiting, so these must follow it to the
  // new name.
  await page.renameMailFolder({ accountId: 'a', path: 'Дела', name: 'Сад' });
  const [moved] = await list('Сад');
  if (!moved) throw new Error('The message is not shown in its new folder.');
  await page.updateMessage({ ...refOf(moved), read: true });
  // Two of three unread letters have left the inbox, so 1 is left there, unread. The folder has 2,
  // of which one was marked as read.
  const shown = [
    ['INBOX', 1, 1],
    ['Сад', 2, 1],
  ];
  expect(await counts()).toEqual(shown);
  await goOnline();
  // The server's own counts now include the changes. Applying them once more would give wrong
  // numbers here.
  expect(await counts()).toEqual(shown);
});

test('the counts are right whether the server counted before or after a change', async () => {
  // The page reads this variable through the callback, so a later count can change the time that
  // it sees.
  let countedAt = Date.now();
  const { mailbox, page, list, goOnline } = openMailbox({ folderCountsAskedAt: () => countedAt });
  mailbox.add('INBOX', ['один', 'два']);
  mailbox.add('Дела');
  const countFolders = mailbox.listFolders.bind(mailbox);
  let counted = await countFolders();
  // The page gets this same snapshot until `countAnew` replaces it, however many changes the
  // server has applied since.
  mailbox.listFolders = async () => counted;
  async function countAnew() {
    countedAt = Date.now();
    counted = await countFolders();
  }
  const totals = async () => (await page.listFolders('a')).map(({ total }) => total);
  async function move(folder: string, destination: string) {
    // The fake clock stands still by itself. Without this step, the count and the move would have
    // the same time and couldn't be put in order.
    await vi.advanceTimersByTimeAsync(10);
    const [message] = await list(folder);
    if (!message) throw new Error(`${folder} is empty.`);
    await page.moveMessage({ ...message, destination, summary: message });
    await goOnline();
  }

  await move('INBOX', 'Дела');
  await vi.advanceTimersByTimeAsync(10_000);
  // The snapshot is from before the move and still says 2 and 0, so the page has to apply the move
  // itself to get 1 and 1.
  expect(await totals()).toEqual([1, 1]);
  await countAnew();
  // The new snapshot already says 1 and 1. Applying the move again would give 0 and 2.
  expect(await totals()).toEqual([1, 1]);
  await move('Дела', 'INBOX');
  await countAnew();
  // This count was made after both moves, so it must be shown as it is.
  expect(await totals()).toEqual([2, 0]);
});

test('a bulk action on a thousand messages writes the profile once', async () => {
  const { mailbox, store, page, list } = openMailbox();
  mailbox.add(
    'INBOX',
    Array.from({ length: 1000 }, (_, index) => `письмо ${index}`),
  );
  mailbox.add('Корзина', [], '\\Trash');
  await page.listFolders('a');
  const messages = await list('INBOX');
  // Taken right before the action, so that writes made by the listing don't count.
  const before = store.writes;
  const actions = messages.map((message): MailAction => ({ ...message, action: 'trash', summary: message }));
  const results = await page.batchMessages(actions);
  // One write for each message would make this number grow by 1000.
  expect(store.writes).toBe(before + 1);
  expect(results.every(({ moved }) => moved)).toBe(true);
  expect([(await list('INBOX')).length, (await list('Корзина')).length]).toEqual([0, 1000]);
});

test('a refused change is reported once, and later changes of its messages continue', async () => {
  const { mailbox, page, list, goOnline, status } = openMailbox();
  mailbox.add('INBOX', ['один', 'два']);
  mailbox.add('Дела');
  await page.listFolders('a');
  const [two, one] = await list('INBOX');
  if (!one || !two) throw new Error('The inbox is empty.');
  // Three changes are queued: the move, a star on the moved letter at its new place, and a flag on
  // a letter that has nothing to do with the move.
  await page.moveMessage({ ...one, destination: 'Дела', summary: one });
  const [moved] = await list('Дела');
  if (!moved) throw new Error('The message is not shown in its new folder.');
  await page.updateMessage({ ...refOf(moved), starred: true });
  await page.updateMessage({ ...refOf(two), read: true });
  // The folder disappears from the server only, so the queued move is refused once it is sent.
  mailbox.folders.delete('Дела');
  await goOnline();
  expect(await status()).toEqual({
    pending: 0,
    failed: 1,
    accountId: 'a',
    error: 'Папка отсутствует на сервере. Обновите список папок.',
  });
  // The star was requested in the folder that no longer exists, but it reaches the letter in the
  // inbox, where the refused move has left it.
  expect(mailbox.folders.get('INBOX')?.messages).toMatchObject([{ starred: true }, { read: true }]);
  // Sorted by name, because only the return of the letter to the inbox matters here, not its
  // position.
  expect((await list('INBOX')).map(({ subject }) => subject).toSorted()).toEqual(['два', 'один']);
  await page.dismissMailMutationError();
  expect(await status()).toEqual({ pending: 0, failed: 0 });
});

test("rules, searches and badges follow a renamed folder, and a folder used by a rule can't be deleted", async () => {
  const { mailbox, store, page, goOnline } = openMailbox();
  mailbox.add('INBOX');
  mailbox.add('Проекты');
  mailbox.add('Проекты/Сад');
  await page.listFolders('a');
  const rule = { id: 'r', accountId: 'a', from: 'x', subject: '', action: 'move', enabled: true } as const;
  await store.mutate((profile) => {
    profile.mailRules = [{ ...rule, destination: 'Проекты/Сад' }];
    profile.savedSearches = [
      { id: 's', name: 'Сад', criteria: { accountId: 'a', folder: 'Проекты/Сад', exactFolder: true } },
    ];
  });
  await page.setMailFolderAppearance({ accountId: 'a', path: 'Проекты/Сад', emoji: '🌱' });
  // Renaming the parent also changes the path of its subfolder, from 'Проекты/Сад' to
  // 'Работа/Сад'. The rule, the search and the badge all name the subfolder.
  expect(await page.renameMailFolder({ accountId: 'a', path: 'Проекты', name: 'Работа' })).toEqual({
    path: 'Работа',
  });
  await expect(page.deleteMailFolder({ accountId: 'a', path: 'Работа/Сад' })).rejects.toThrow(
    'используется в правилах',
  );
  const color = '#00ff00';
  // `base` is the appearance that the caller started from. It equals the stored one, so the colour
  // is accepted.
  await page.setMailFolderAppearance({
    accountId: 'a',
    path: 'Работа/Сад',
    color,
    base: { emoji: '🌱' },
    emoji: '🌱',
  });
  // The folder now has an emoji and a colour, so an empty `base` is out of date and the change is
  // refused.
  await expect(
    page.setMailFolderAppearance({ accountId: 'a', path: 'Работа/Сад', color: '#0000ff', base: {} }),
  ).rejects.toThrow('изменилось на другом устройстве');
  await goOnline();
  const profile = await store.load();
  expect(profile.mailRules).toEqual([{ ...rule, destination: 'Работа/Сад' }]);
  expect(profile.savedSearches?.[0]?.criteria.folder).toBe('Работа/Сад');
  // The colour is still the first one, so the refused change has left no trace.
  expect(profile.folderAppearances).toEqual({ a: { 'Работа/Сад': { emoji: '🌱', color } } });
});

test("a rule handed over to the sync service doesn't prevent deleting its folder here", async () => {
  const { mailbox, store, page } = openMailbox();
  mailbox.add('Сад');
  const connected = { id: 'c', ownerId: 'anna', status: 'connected', revision: 1 } as const;
  await store.mutate((profile) => {
    Object.assign(profile.accounts[0] ?? {}, { provider: 'outlook', cloudConnection: connected });
    const rule = {
      id: 'r',
      from: 'x',
      subject: '',
      action: 'move',
      destination: 'Сад',
      enabled: true,
    } as const;
    // The profile holds the same rule twice, as the user's and as the service's, and links its
    // account to the connection 'c'. An enabled rule without this prevented the deletion in the
    // test above.
    profile.mailRules = [{ ...rule, accountId: 'a' }];
    profile.mailRulesAtService = profile.mailRules;
    profile.mailRulesCloudAccounts = { a: 'c' };
  });
  await page.listFolders('a');
  await page.deleteMailFolder({ accountId: 'a', path: 'Сад' });
  expect((await page.listFolders('a')).map(({ path }) => path)).not.toContain('Сад');
});

test('a letter is shown before its offline copy is stored', async () => {
  const mailbox = new SimulatedMailbox(account);
  mailbox.add('INBOX', ['Счёт']);
  const store = createProfileInMemory({ accounts: [account], offlineReading: true });
  const saved: string[] = [];
  const offlineMail = {
    // This promise never settles. If reading waited for the copy, the test would hang instead of
    // getting the letter.
    save: ({ subject }: { subject: string }) => {
      saved.push(subject);
      return new Promise<void>(() => {});
    },
  };
  const page = openMailPage(store, mailbox as unknown as MailAccess, { offlineMail });
  const [listed] = await page.list(account, 'INBOX');
  if (!listed) throw new Error('The inbox is empty');
  expect(await page.readMessage(refOf(listed))).toMatchObject({ subject: 'Счёт' });
  // The copy was requested even though nobody waits for it.
  expect(saved).toEqual(['Счёт']);
});
