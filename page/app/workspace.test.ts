/*
 * Runs the workspace against a scripted desktop bridge and checks which state is left when answers
 * come late, in the wrong order or as failures. A test passes open() the bridge methods it wants
 * to control, acts through the workspace and waits with until() for a condition. It then reads
 * get() for the stored state or view() for what is derived from it. Some tests replace
 * window.velmora after opening, so that only later requests reach their own bridge.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { DEFAULT_APPEARANCE } from '../../shared/appearance/appearance.ts';
import type { AccountsChange, DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { StateSnapshot } from '../../shared/bridge/state-snapshot.ts';
import type { PublicDraft } from '../../shared/compose/draft.ts';
import type { CursorListing, MailAction } from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { runBatchMessages } from '../messages/actions/batch-messages.ts';
import { bulkActionsFor } from '../messages/actions/bulk-actions.ts';
import { openMessagePlace } from '../messages/actions/message-place.ts';
import { listNotices } from '../messages/list/list-notices.ts';
import { inboxUnreadTotal } from '../model/sidebar-folders.ts';
import { listedMessage } from '../testing/listed-message.ts';
import {
  openSharedDocument,
  scriptedBridge,
  testAccount,
  until,
  wholeMessage,
} from '../testing/scripted-bridge.ts';
import { SimulatedInboxes } from '../testing/simulated-inboxes.ts';
import { connectionText } from '../workspace/list-texts.ts';
import { desktopMail } from '../workspace/mail-service.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { EMPTY_SEARCH, initialStateSnapshot } from '../workspace/workspace-state.ts';

/**
 * Several tests compare the list by position, so the order 3, 2, 1 matters.
 */
const messages = [3, 2, 1].map((uid) => listedMessage(uid));
const [third, second, first] = messages as [MessageSummary, MessageSummary, MessageSummary];
/**
 * Set by open(). After a test that doesn't call open(), afterEach calls the previous function once
 * more, so ending twice must do no harm.
 */
let end = () => {};
afterEach(() => end());

/**
 * Methods in `served` go to scriptedBridge together with the three shared messages. A test with
 * another list has to pass its own listMessages.
 */
async function open(served: Partial<DesktopBridge> = {}): Promise<Workspace> {
  const opened = await openSharedDocument(scriptedBridge(messages, served));
  end = opened.end;
  return opened.workspace;
}

test.each([
  ['in order', [0, 1]],
  ['the other way round', [1, 0]],
])('of two messages opened in a row the last one is shown, with answers %s', async (_, order) => {
  // Collects one resolver for each request in the order of the calls: index 0 answers letter 3,
  // and index 1 answers letter 2.
  const answers: (() => void)[] = [];
  const workspace = await open({
    readMessage: ({ uid }) => new Promise((resolve) => answers.push(() => resolve(wholeMessage(uid)))),
  });
  const opened = [workspace.messages.openMessage(third), workspace.messages.openMessage(second)];
  // With the order 1, 0 the answer for letter 3 comes when letter 2 is already shown, and must not
  // replace it.
  for (const index of order) {
    answers[index]?.();
    await opened[index];
  }
  expect(workspace.get().openMessage).toMatchObject({ uid: 2, text: 'Письмо 2 целиком' });
  // openMessage tells its caller whether its letter ended up on the screen: false for the one that
  // was overtaken, true for the last.
  expect(await Promise.all(opened)).toEqual([false, true]);
});

test('a flag changed while a letter is loading is kept', async () => {
  // Holds the text back until the flags have been changed.
  const letter = Promise.withResolvers<void>();
  // The letter starts as read, so that `read: false` below is a real change.
  const listed = { ...third, read: true };
  const workspace = await open({
    listMessages: scriptedBridge([listed]).listMessages,
    readMessage: async ({ uid }) => {
      await letter.promise;
      return wholeMessage(uid);
    },
    updateMessage: async () => {},
  });
  const opened = workspace.messages.openMessage(listed);
  await workspace.messages.setMessageFlags(listed, { read: false, starred: true });
  letter.resolve();
  await opened;
  const marked = { read: false, starred: true };
  // The loaded letter brings its text but must not bring back older flags, neither in the reader
  // nor in the list.
  expect(workspace.get().openMessage).toMatchObject({ ...marked, text: 'Письмо 3 целиком' });
  expect(workspace.view().messages[0]).toMatchObject(marked);
});

test('a letter whose move failed while it was loading is loaded again', async () => {
  let reads = 0;
  const workspace = await open({
    readMessage: async ({ uid }) => {
      reads += 1;
      // The first read never settles, so only a second one can supply the text.
      return reads === 1 ? new Promise(() => {}) : wholeMessage(uid);
    },
    moveMessage: async () => {
      throw new Error('Нет связи');
    },
  });
  // Not awaited, because its read never settles.
  void workspace.messages.openMessage(third);
  await workspace.messages.moveOpenMessage(third, 'archive');
  // The failed move has to put the letter back and request it again. The state "complete" can
  // therefore come only from the second read.
  await until(() => workspace.get().reading === 'complete');
  expect(workspace.get().openMessage?.text).toBe('Письмо 3 целиком');
  expect(workspace.get().errorText).toBe('Нет связи');
});

test('a letter can be answered only after it is completely loaded', async () => {
  let online = false;
  const workspace = await open({
    readMessage: async ({ uid }) => {
      if (!online) throw new Error('Нет связи');
      return wholeMessage(uid);
    },
  });
  // Tries to forward the letter and returns the keys of the open dialogs. startReply is given a
  // whole letter in both runs, so what stops the first one is the failed load and not the
  // argument.
  const forward = async () => {
    await workspace.messages.openMessage(third);
    workspace.startReply(wholeMessage(3), 'forward');
    return workspace.get().dialogs.map(({ key }) => key);
  };
  expect(await forward()).toEqual([]);
  expect(workspace.get().errorText).toBe('Нет связи');
  online = true;
  expect(await forward()).toEqual(['compose']);
  // The successful load also clears the error left by the failed one.
  expect(workspace.get().errorText).toBe('');
});

test('after its folder is deleted, the inbox is opened, but not while a letter is being read', async () => {
  const folder = (path: string) => ({ path, name: path, specialUse: null });
  const inbox = folder('INBOX');
  let folders = [inbox, folder('Счета')];
  const workspace = await open({ listFolders: async () => folders });
  // Compares the list object and not its content, because a reload may bring the same folders
  // again.
  const reload = async () => {
    const before = workspace.get().folderList;
    workspace.reloadFolders();
    await until(() => workspace.get().folderList !== before);
  };
  workspace.openAccount(testAccount.id);
  await reload();
  workspace.openFolder('Счета', true);
  await workspace.messages.openMessage(third);
  // The folder disappears while one of its letters is open. Both stay, so that the reader isn't
  // torn away from the text.
  folders = [inbox];
  await reload();
  expect(workspace.get()).toMatchObject({ folder: 'Счета', openMessage: { uid: 3 } });

  folders = [inbox, folder('Счета')];
  await reload();
  // The folder is opened anew, this time with no letter opened after it. Its second removal
  // therefore leads to the inbox, and exactFolder is reset too.
  workspace.openFolder('Счета', true);
  folders = [inbox];
  await reload();
  expect(workspace.get()).toMatchObject({ folder: 'INBOX', exactFolder: false });
});

/** Stands in for the main process when it reports changes by itself. */
function changeTeller() {
  // Until the workspace subscribes, tell() reaches this empty function and nothing happens.
  // Unsubscribing does nothing either, so each test makes its own teller.
  let listener: Parameters<DesktopBridge['onAccountsChanged']>[0] = () => {};
  return {
    tell: (change: AccountsChange) => listener(change),
    onAccountsChanged(given: typeof listener) {
      listener = given;
      return () => {};
    },
  };
}

test('the count of a folder is updated when new mail reaches the local copy', async () => {
  let total = 3;
  const { tell, onAccountsChanged } = changeTeller();
  const workspace = await open({
    onAccountsChanged,
    listFolders: async () => [{ path: 'INBOX', name: 'INBOX', specialUse: null, total }],
  });
  const shown = () => workspace.get().folderList?.folders[0]?.total;
  workspace.openAccount(testAccount.id);
  await until(() => shown() === 3);
  tell({ accountId: testAccount.id });
  // The total is raised only after the reload has been counted. The new number can therefore come
  // only from a folder request made after this point.
  await until(() => workspace.get().folderReload === 1);
  total = 4;
  // The wait is longer than the usual second of expect.poll, which leaves time for a delayed
  // request.
  await expect.poll(shown, { timeout: 5_000 }).toBe(4);
});

// With the second folder request left open, a count can change only by the page's own arithmetic,
// not by a fresh answer.
test('changes appear at once in the list and all counts, and only a refusal reloads them', async () => {
  const bridge = scriptedBridge(messages);
  const getState = vi.fn(bridge.getState);
  const listMessages = vi.fn(bridge.listMessages);
  const { tell, onAccountsChanged } = changeTeller();
  const folder = { specialUse: null, total: 3, unread: 3 };
  const workspace = await open({
    getState,
    listMessages,
    onAccountsChanged,
    // The second request is never answered.
    listFolders: vi
      .fn(() => new Promise<never>(() => {}))
      .mockResolvedValueOnce([
        { ...folder, path: 'INBOX', name: 'INBOX' },
        { ...folder, path: 'Архив', name: 'Архив' },
      ] as never),
    updateMessage: async () => {},
    moveMessage: async () => ({ ok: true, destination: 'Архив' }),
    batchMessages: async (actions) => actions.map(() => ({ moved: false })),
  });
  workspace.openAccount(testAccount.id);
  await until(() => workspace.get().folderList !== undefined && !workspace.get().feed.loading);
  // Gives the unread letters of each account's inbox, then a pair of total and unread for INBOX
  // and for Архив.
  const counts = () => [
    workspace.get().inboxUnread,
    ...(workspace.get().folderList?.folders ?? []).map(({ total, unread }) => [total, unread]),
  ];
  // Forgets the calls made while opening but keeps the implementations, so the checks below count
  // only what the actions cause.
  getState.mockClear();
  listMessages.mockClear();

  await workspace.messages.openMessage(third);
  await workspace.messages.setMessageFlags(third, { starred: true });
  // Opening letter 3 marks it as read, so INBOX goes from 3 unread to 2. The star changes no
  // count.
  expect(counts()).toEqual([{ a: 2 }, [3, 2], [3, 3]]);
  await workspace.messages.moveOpenMessage(second, 'archive');
  // Letter 2 was unread, so it takes one from both numbers of INBOX, [3, 2] to [2, 1], and adds
  // one to both of Архив, [3, 3] to [4, 4].
  expect(counts()).toEqual([{ a: 1 }, [2, 1], [4, 4]]);
  await workspace.messages.runBulkAction([first], 'read');
  // Marking letter 1 as read lowers only the unread numbers, as nothing leaves the folder.
  expect(counts()).toEqual([{ a: 0 }, [2, 0], [4, 4]]);
  expect(workspace.view().messages).toMatchObject([
    { uid: 3, read: true, starred: true },
    { uid: 1, read: true },
  ]);
  tell({ mailMutations: { pending: 1, failed: 0, waitingAccounts: ['a'] } });
  expect(connectionText(workspace.get(), workspace.view())).toMatch('Синхронизация с почтой…');
  tell({ mailMutations: { pending: 0, failed: 0 } });
  // The time of the last sync arrives inside the message and is put into the snapshot without
  // asking for the whole state.
  tell({ sync: { email: 'anna@example.org', connected: true, lastSynced: '2026-12-28T05:42:00.000Z' } });
  expect(workspace.get().snapshot.sync.lastSynced).toMatch('05:42');
  expect(listMessages).not.toHaveBeenCalled();

  // A refused change means that the page's own guess was wrong. The bridge still lists three
  // letters, so exactly one new request brings letter 2 back.
  tell({ mailMutations: { pending: 0, failed: 1, accountId: 'a', error: 'Папка недоступна.' } });
  await until(() => workspace.view().messages.length === 3);
  expect(listMessages).toHaveBeenCalledOnce();
  expect(workspace.get().toast).toBe('');
  expect(getState).not.toHaveBeenCalled();
});

test('a move refused right away is never reported as done', async () => {
  const { tell, onAccountsChanged } = changeTeller();
  const workspace = await open({
    onAccountsChanged,
    batchMessages: async (actions) => {
      // The refusal is told before the request itself returns, and the answer then still claims
      // that the letters were moved.
      tell({ mailMutations: { pending: 0, failed: 1, accountId: 'a', error: 'Папка отсутствует.' } });
      return actions.map((undo) => ({ moved: true, undo }));
    },
  });
  await workspace.messages.runBulkAction([third, second], 'archive');
  // The earlier refusal wins over the later answer: no success text is shown and no undo is
  // offered for a move that didn't happen.
  expect(workspace.get()).toMatchObject({ toast: '', undo: undefined });
  await until(() => workspace.view().messages.length === 3);
});

test('when all listed letters are moved away, the next ones appear', async () => {
  const mailbox = new SimulatedInboxes('a');
  // With two letters to a page, letter 1 isn't listed at first and can appear only through a
  // further request.
  Object.assign(mailbox, { messages, pageSize: 2 });
  const workspace = await open({
    listMessages: async (query) => mailbox.answer(query),
    batchMessages: async (actions) => actions.map(() => ({ moved: true })),
  });
  const listed = () => workspace.view().messages.map(({ uid }) => uid);
  expect(listed()).toEqual([3, 2]);
  await workspace.messages.runBulkAction(workspace.view().messages, 'archive');
  // The move empties the list for a moment, so the test waits for the next page instead of
  // checking at once.
  await until(() => listed().length > 0);
  expect(listed()).toEqual([1]);
});

test('a letter that the user leaves before it has loaded stays in the list of unread ones', async () => {
  // Laid over the normal answer, so that each refresh can choose the letters and the observed
  // flags it reports.
  let news: Partial<CursorListing> = {};
  const workspace = await open({
    listMessages: async (query) => ({ ...(await scriptedBridge(messages).listMessages(query)), ...news }),
    readMessage: () => new Promise(() => {}),
  });
  const refresh = async (answer: Partial<CursorListing>) => {
    news = answer;
    workspace.messages.feed.refresh();
    await until(() => !workspace.get().feed.refreshing);
    return workspace.view().messages;
  };
  workspace.set({ localSearch: { ...EMPTY_SEARCH, unreadOnly: true } });
  await until(() => !workspace.get().feed.loading && workspace.view().messages.length === 3);
  // Letter 3 is left for letter 2 while its text is still loading. Neither read is awaited, as
  // neither is ever answered.
  void workspace.messages.openMessage(third);
  void workspace.messages.openMessage(second);
  const place = { accountId: 'a', folder: 'INBOX', uid: 3, uidValidity: '7' };
  // The server reports letter 3 as read, and the list of unread letters no longer contains it.
  const observed = [{ ...place, read: true, starred: false }];
  const unread = [second, first];
  // Letter 3 keeps its place, now marked as read, although the answer holds only 2 and 1.
  expect(await refresh({ messages: unread, observed })).toMatchObject([{ uid: 3, read: true }, ...unread]);

  // In IMAP a new uidValidity means that the old numbers no longer identify the same letters. The
  // kept letter can't be matched any more, so the list must equal the answer.
  const renumbered = unread.map((message) => ({ ...message, uidValidity: '8' }));
  expect(await refresh({ messages: renumbered })).toEqual(renumbered);
});

test('when the shown mailbox is removed, all mail is shown', async () => {
  let accounts = [testAccount];
  const workspace = await open({ getState: async () => ({ ...initialStateSnapshot, accounts }) });
  workspace.openAccount(testAccount.id);
  workspace.openFolder('Счета', true);
  // getState reads this variable on each call, so the next refresh reports that account "a" is
  // gone and only "b" is left.
  accounts = [{ ...testAccount, id: 'b', email: 'b@example.test' }];
  await workspace.refreshStateSnapshot();
  // An empty scope stands for all mail. The folder belonged to the removed mailbox, so it goes
  // back to INBOX as well.
  expect(workspace.get()).toMatchObject({ scope: {}, folder: 'INBOX', exactFolder: false });
});

test('an open letter is closed when its mailbox is removed', async () => {
  const other = { ...testAccount, id: 'b', email: 'b@example.test' };
  let accounts = [testAccount, other];
  const workspace = await open({ getState: async () => ({ ...initialStateSnapshot, accounts }) });
  await workspace.messages.openMessage(third);
  // Removing a mailbox that isn't the letter's own leaves the letter open. Only the second change,
  // which takes away account "a", closes it.
  accounts = [testAccount];
  await workspace.refreshStateSnapshot();
  expect(workspace.get().openMessage?.uid).toBe(3);
  accounts = [other];
  await workspace.refreshStateSnapshot();
  expect(workspace.get().openMessage).toBeUndefined();
});

test('a dialog that finishes late closes only itself', async () => {
  const workspace = await open();
  const calendar = workspace.openModal('calendar', {});
  workspace.openModal('compose', {});
  // Closes by the value that openModal returned. The calendar lies below the newer dialog, so
  // closing the topmost one would remove the wrong dialog.
  workspace.closeModal(calendar);
  expect(workspace.get().dialogs.map(({ key }) => key)).toEqual(['compose']);
});

const draft = {
  id: 'd',
  accountId: 'a',
  to: '',
  cc: '',
  bcc: '',
  subject: '',
  text: '',
  updatedAt: '',
  attachments: [],
};

test('the counts next to the folders are those of the selected account, even during a search', async () => {
  const accounts = [testAccount, { ...testAccount, id: 'b' }];
  const drafts = [draft, { ...draft, id: 'e', accountId: 'b' }];
  const workspace = await open({ getState: async () => ({ ...initialStateSnapshot, accounts, drafts }) });
  workspace.openAccount('a');
  // The two numbers are far apart, so a sum over both accounts would show up as 43 instead of 3.
  workspace.set({ inboxUnread: { a: 3, b: 40 } });
  // A search may look beyond the selected account, but the drafts and the unread count must stay
  // with account "a".
  workspace.search.typeSearch('смета');
  expect(workspace.view().draftsInScope).toEqual([draft]);
  expect(inboxUnreadTotal(workspace.get(), workspace.view())).toBe(3);
});

test('a draft reopened right after closing has the latest text', async () => {
  let text = 'Начало';
  const getState = async () => ({
    ...initialStateSnapshot,
    accounts: [testAccount],
    drafts: [{ ...draft, text }],
  });
  const workspace = await open({ getState });
  text = 'Начало и конец';
  // Not awaited: the draft is opened while the refresh is still under way, and must not be taken
  // from the older snapshot with "Начало".
  void workspace.refreshStateSnapshot();
  await workspace.openDraft('d');
  expect(workspace.get().dialogs).toMatchObject([{ key: 'compose', request: { draft: { text } } }]);
});

test('drafts of other devices appear in an open list once the service supports drafts', async () => {
  const cloudConnection = { id: 'c', status: 'connected' } as const;
  let drafts: PublicDraft[] = [];
  const workspace = await open({
    getState: async () => ({
      ...initialStateSnapshot,
      accounts: [{ ...testAccount, cloudConnection }],
      drafts,
    }),
  });
  workspace.openFolder('drafts');
  drafts = [{ ...draft, shared: true }];
  // The test asks for no refresh itself. Returning to the window is its only prompt to read the
  // drafts again.
  window.dispatchEvent(new Event('focus'));
  await until(() => workspace.view().draftsInScope.length === 1);
});

test('an outdated answer never replaces a newer state or a saved change', async () => {
  const answers: ((state: StateSnapshot) => void)[] = [];
  const workspace = await open();
  // Replaced only after opening, so that answers[0] and answers[1] belong to the two refreshes
  // below.
  window.velmora = scriptedBridge(messages, {
    getState: () => new Promise((resolve) => answers.push(resolve)),
  });
  const search = { id: 's', name: 'Счета', criteria: { folder: 'INBOX', query: 'счёт' } };
  const older = workspace.refreshStateSnapshot();
  const newer = workspace.refreshStateSnapshot();
  await until(() => answers.length === 2);
  // Saved while both requests are on their way, so neither answer contains the search. The newer
  // answer must still not remove it.
  workspace.patchSnapshot({ savedSearches: [search] });
  answers[1]?.({ ...initialStateSnapshot, version: '2.0.0' });
  await newer;
  answers[0]?.({ ...initialStateSnapshot, version: '1.0.0' });
  // The overtaken call still gives its caller the answer it received, but that answer no longer
  // reaches the shared state.
  expect((await older).version).toBe('1.0.0');
  expect(workspace.get().snapshot).toMatchObject({ version: '2.0.0', savedSearches: [search] });
});

test('a large action is split into several requests, and each message gets its own result', async () => {
  const requests: MailAction[][] = [];
  window.velmora = scriptedBridge([], {
    // The second request fails as a whole. The others return one result too few, which leaves
    // their last message without an answer.
    batchMessages: async (actions) => {
      requests.push(actions);
      if (requests.length === 2) throw new Error('Нет связи');
      return actions.slice(1).map(() => ({ moved: false }));
    },
  });
  // In UTF-8 the preview takes 480 bytes and the subject 360. 2500 such actions exceed 2 MB, so
  // here the size splits them and not their number.
  const summary = { ...listedMessage(1), preview: 'Ж'.repeat(240), subject: 'Тема '.repeat(40) };
  const action = (uid: number): MailAction => ({ accountId: 'a', folder: 'INBOX', uid, action: 'read' });
  const results = await runBatchMessages(
    desktopMail,
    Array.from({ length: 2500 }, (_, uid) => ({ ...action(uid), summary })),
  );
  expect(results).toHaveLength(2500);
  // The limit applies to bytes, and Cyrillic letters take two each, so counting characters would
  // give too little.
  const sizes = requests.map((request) => new TextEncoder().encode(JSON.stringify(request)).length);
  expect(Math.max(...sizes)).toBeLessThanOrEqual(1_000_000);
  // The length of the first request is also the index of the first message in the second one. That
  // message gets the request's error, and the one before it, left without a result, counts as
  // unconfirmed.
  const chunk = requests[0]?.length ?? 0;
  expect(results[chunk]).toEqual({ error: 'Нет связи' });
  expect(results[chunk - 1]).toEqual({ error: 'Сервер не подтвердил действие.' });
  requests.length = 0;
  await runBatchMessages(
    desktopMail,
    Array.from({ length: 2500 }, (_, uid) => action(uid)),
  );
  // Without summaries the actions are small, and the limit of 1000 for each request decides. The
  // second request fails here too, and the third is still sent.
  expect(requests.map(({ length }) => length)).toEqual([1000, 1000, 500]);
});

test('archiving several messages can be undone, and failed ones stay selected', async () => {
  const actions: MailAction[] = [];
  const workspace = await open({
    batchMessages: async (sent) => {
      actions.push(...sent);
      // Letter 1 fails. The others get a new number in the archive, so their undo has to name 103
      // and 102 instead of 3 and 2.
      return sent.map(({ uid, summary, ...place }) =>
        uid === 1
          ? { error: 'Папка недоступна.' }
          : {
              moved: true,
              undo: { ...place, uid: uid + 100, folder: 'Archive', action: 'move', destination: 'INBOX' },
            },
      );
    },
  });
  workspace.selection.selectAll(true);
  await workspace.messages.runBulkAction([third, second, first], 'archive');
  expect(workspace.get()).toMatchObject({
    toast: 'Перемещено: 2 из 3',
    errorText: 'anna@example.test: Папка недоступна. (1)',
    busy: false,
  });
  // Only the failed letter stays selected, ready for another try.
  expect(workspace.get().selection?.keys.size).toBe(1);
  await workspace.messages.undoLastBulkAction();
  // The first three entries are the archiving itself. The undo sends only the two letters that
  // were really moved.
  expect(actions.slice(3)).toMatchObject([{ uid: 103, destination: 'INBOX' }, { uid: 102 }]);
  expect(workspace.get()).toMatchObject({ toast: 'Возвращено писем: 2 из 2', undo: undefined });
});

test.each([
  { specialUse: '\\Trash', missing: 'trash', offered: 'restore' },
  { specialUse: '\\Archive', missing: 'archive', offered: 'restore' },
])(
  "for letters in $specialUse, moving them there isn't offered, whatever the folder's name",
  async ({ specialUse, missing, offered }) => {
    // The folder's name says nothing about its purpose, so only specialUse can decide what is
    // offered.
    const listed = { ...third, folder: 'Прочее' };
    const workspace = await open({
      listMessages: scriptedBridge([listed]).listMessages,
      listFolders: async () => [{ path: 'Прочее', name: 'Прочее', specialUse, delimiter: '/' }],
    });
    workspace.openAccount(testAccount.id);
    await until(() => workspace.get().folderList !== undefined);
    const actions = bulkActionsFor(workspace, [listed]);
    const isOffered = (id: string) => !actions.find((action) => action.id === id)?.disabled;
    expect([isOffered(missing), isOffered(offered)]).toEqual([false, true]);
  },
);

test('archiving one letter removes it from the selection of all letters of its sender', async () => {
  const workspace = await open({ moveMessage: async () => ({ ok: true, destination: 'Archive' }) });
  await workspace.selection.selectAllFromSender(third, third.from.address);
  expect(workspace.get().selection?.keys.size).toBe(3);
  await workspace.messages.moveOpenMessage(third, 'archive');
  // The selection was made by sender and not by hand, yet it must not go on holding a letter that
  // has left the list.
  expect(workspace.get().selection?.keys.size).toBe(2);
});

test('in a list grouped by folder, copies of one letter are selected together', async () => {
  const emailId = 'one';
  const inbox = { ...third, emailId };
  // The copy has another folder and number. Only the shared emailId links it to the one in the
  // inbox.
  const archived = { ...third, folder: 'Archive', uid: 9, emailId };
  const workspace = await open({
    listMessages: async ({ allFolders, cacheOnly }) => ({
      ...(await scriptedBridge([]).listMessages?.({ folder: 'INBOX' })),
      messages: cacheOnly ? [] : allFolders ? [inbox, archived] : [inbox],
      nextCursor: {},
    }),
  } as Partial<DesktopBridge>);
  workspace.changeGrouping('folder');
  await until(() => workspace.view().messages.length === 2);
  // Where a letter lies is judged by its own folder, so the copy counts as archived although its
  // twin is in the inbox.
  expect(openMessagePlace(archived, workspace.get(), workspace.view()).archive).toBe(true);
  await workspace.selection.selectAllFromSender(inbox, inbox.from.address);
  // Both copies share one key, so two rows give a selection of one.
  expect(workspace.get().selection?.keys.size).toBe(1);
});

test('after four unanswered requests the next list shows an error, and a retry loads it', async () => {
  const { listMessages } = scriptedBridge(messages);
  const slow = Promise.withResolvers<void>();
  const workspace = await open();
  window.velmora = scriptedBridge(messages, {
    listMessages: async (query) => {
      // Stored mail is answered at once, and only requests that need the server wait for `slow`.
      if (!query.cacheOnly) await slow.promise;
      return listMessages?.(query) as never;
    },
  });
  // The first four folders leave their requests unanswered. INBOX, the fifth, then gets an error
  // instead of waiting without end.
  for (const folder of ['Sent', 'Archive', 'Trash', 'Junk', 'INBOX']) workspace.openFolder(folder);
  await until(() => !workspace.get().feed.loading);
  expect(workspace.get().feed.errors[0]?.message).toMatch('Приложение ещё ждёт ответов');
  slow.resolve();
  // Lets the released answers be processed first, so that the retry finds room again.
  await new Promise((resolve) => setTimeout(resolve));
  workspace.messages.feed.retry();
  await until(() => !workspace.get().feed.refreshing);
  expect(workspace.get().feed).toMatchObject({ errors: [], messages: [{ uid: 3 }, { uid: 2 }, { uid: 1 }] });
});

test('saving the list of starred letters as a search keeps the same letters', async () => {
  const workspace = await open({
    saveMailSearch: async ({ name, criteria }) => [{ id: 's', name, criteria }],
  });
  workspace.openFolder('starred');
  const listed = workspace.view().listQuery;
  // The starred list runs across all folders. A saved search that lost either condition would show
  // other letters.
  expect(listed).toMatchObject({ starredOnly: true, allFolders: true });
  await workspace.search.saveSearch('Важное');
  expect(workspace.view().activeSearch?.name).toBe('Важное');
  expect(workspace.view().listQuery).toEqual(listed);
});

test.each([{ query: 'счёт' }, { allFolders: true as const }])(
  'removing the shown search changes no other list: %o',
  async (asked) => {
    const search = { id: 's', name: 'Счета', criteria: { accountId: 'a', folder: 'INBOX', ...asked } };
    const workspace = await open({
      getState: async () => ({ ...initialStateSnapshot, accounts: [testAccount], savedSearches: [search] }),
      removeMailSearch: async () => [],
    });
    workspace.search.openSavedSearch('s');
    await workspace.search.removeSearch('s');
    workspace.openAccount('a');
    // Neither the text nor the search in all folders may linger in the account opened next.
    expect(workspace.view().search).toEqual(EMPTY_SEARCH);
  },
);

test('if a refresh shows only stored mail, a notice says so until the servers answer', async () => {
  let offlineAccounts = ['a'];
  const { listMessages } = scriptedBridge(messages);
  const workspace = await open({
    listMessages: async (query) => ({ ...(await listMessages?.(query)), offlineAccounts }) as never,
    retryMailArchive: async () => {},
  });
  const told = () => [
    listNotices(workspace.get(), workspace.view()).map(({ text }) => text),
    connectionText(workspace.get(), workspace.view()),
  ];
  // Stored mail in the first list only changes the connection text. The notice is an answer to the
  // refresh the user asks for.
  expect(told()).toEqual([[], 'Часть почты недоступна']);
  const refresh = async () => {
    await workspace.messages.refreshMail();
    await until(() => !workspace.get().feed.refreshing);
  };
  await refresh();
  expect(told()).toEqual([['anna@example.test: показана офлайн-копия.'], 'Часть почты недоступна']);
  offlineAccounts = [];
  await refresh();
  // Once no account is reported offline, both the notice and the warning go away.
  expect(told()).toEqual([[], 'Письма через защищённое соединение']);
});

test("a search saved late doesn't replace a folder opened meanwhile", async () => {
  const stored = Promise.withResolvers<void>();
  const workspace = await open({
    saveMailSearch: async ({ name, criteria }) => {
      await stored.promise;
      return [{ id: 's', name, criteria }];
    },
  });
  workspace.openFolder('starred');
  const saving = workspace.search.saveSearch('Важное');
  // The user moves on while the search is still being saved. The late answer must not switch the
  // list back.
  workspace.openFolder('Sent');
  const listed = workspace.view().listQuery;
  stored.resolve();
  await saving;
  expect(workspace.view().listQuery).toEqual(listed);
});

test('after a change of the sign-in method, all references to old messages are dropped', async () => {
  // Only methodEpoch differs between the two states. The account keeps its id, so the change can't
  // be noticed from the list of accounts alone.
  const connected = (methodEpoch: number): StateSnapshot => ({
    ...initialStateSnapshot,
    accounts: [{ ...testAccount, cloudConnection: { id: 'c', status: 'connected', methodEpoch } }],
  });
  let epoch = 1;
  const workspace = await open({ getState: async () => connected(epoch) });
  workspace.openAccount('a');
  workspace.openFolder('Проекты', true);
  await until(() => !workspace.get().feed.loading);
  await workspace.messages.openMessage(third);
  workspace.selection.selectAll(true);
  epoch = 2;
  await workspace.refreshStateSnapshot();
  // The account itself stays selected. Only what pointed to particular letters or to a folder of
  // the old connection is dropped.
  expect(workspace.get()).toMatchObject({
    openMessage: undefined,
    selection: undefined,
    folder: 'INBOX',
    exactFolder: false,
    scope: { accountId: 'a' },
  });
});

test("a new letter with another letter's number has its own text in the list", async () => {
  const lost = { ...third, messageId: '', preview: 'Старый текст' };
  // Has the same number and no messageId either, so the date is what tells it from the lost
  // letter.
  const arrived = { ...lost, date: '2026-06-01T10:00:00.000Z', preview: '' };
  let listed = [lost, second, first];
  const workspace = await open({ listMessages: (query) => scriptedBridge(listed).listMessages(query) });
  await until(() => workspace.view().messages.length === 3);
  listed = [arrived, second, first];
  workspace.messages.feed.refresh();
  await until(() => workspace.view().messages[0]?.date === arrived.date);
  // The preview has to stay empty: the text known for the old letter must not be carried over to
  // the new one.
  expect(workspace.view().messages[0]).toEqual(arrived);
});

test("an unchanged state doesn't redraw the window", async () => {
  const stored = { ...initialStateSnapshot, accounts: [testAccount], appearance: { ...DEFAULT_APPEARANCE } };
  // Each answer is a new object with equal content, as it would be after passing between
  // processes.
  const workspace = await open({ getState: async () => structuredClone(stored) });
  await until(() => !workspace.get().feed.loading);
  const { snapshot, appearance } = workspace.get();
  await workspace.refreshStateSnapshot();
  // Compares identity, because a new object with the same content would already count as a change
  // and redraw what depends on it.
  expect(workspace.get().snapshot).toBe(snapshot);
  expect(workspace.get().appearance).toBe(appearance);
});
