import fc from 'fast-check';
import { expect, test } from 'vitest';
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import { messageKey } from '../../model/message-keys.ts';
import { listedMessage } from '../../testing/listed-message.ts';
import { SimulatedInboxes } from '../../testing/simulated-inboxes.ts';
import { keepUnchanged } from './feed-merge.ts';
import { MessageFeed } from './message-feed.ts';

const account = (id: string): PublicMailAccount => ({
  id,
  provider: 'custom',
  email: `${id}@example.test`,
  displayName: '',
});
const inbox = { folder: 'INBOX' };

function openInbox(mailbox: SimulatedInboxes): MessageFeed {
  const feed = new MessageFeed(mailbox.dependencies());
  feed.follow(inbox, mailbox.accountIds.map(account), 0);
  return feed;
}

const uids = ({ feed }: SimulatedInboxes) => feed.messages.map(({ uid }) => uid);

type Step =
  | { do: 'arrive' | 'restore'; at: number }
  | { do: 'delete' | 'read' | 'archive' | 'change'; at: number }
  | { do: 'more' }
  | { do: 'refresh' }
  | { do: 'focus' }
  | { do: 'wait'; for: number }
  | { do: 'download' }
  | { do: 'connection'; latency: number; failing: boolean; offline: boolean };

const step: fc.Arbitrary<Step> = fc.oneof(
  fc.record({
    do: fc.constantFrom('arrive', 'delete', 'read', 'archive', 'change', 'restore'),
    at: fc.nat(50),
  }),
  fc.record({ do: fc.constantFrom('more', 'refresh', 'focus', 'download') }),
  fc.record({ do: fc.constant('wait'), for: fc.constantFrom(3, 40, 900, 31_000) }),
  fc.record({
    do: fc.constant('connection'),
    latency: fc.constantFrom(2, 60, 20_000),
    failing: fc.boolean(),
    offline: fc.boolean(),
  }),
) as fc.Arbitrary<Step>;

test('slow, late and failed answers never lose, duplicate or restore a message', async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 40 }), async (steps) => {
      const mailbox = new SimulatedInboxes('a', 'b');
      let lastUid = 100;
      let written = 0;
      const arrive = (accountId: string) => {
        lastUid += 1;
        written += 1;
        mailbox.messages.push(listedMessage(lastUid, { accountId, messageId: `<${written}@example.test>` }));
      };
      for (let index = 0; index < 24; index += 1) arrive(index % 3 ? 'a' : 'b');
      const feed = openInbox(mailbox);

      for (const action of steps) {
        if (action.do === 'wait') await mailbox.time.pass(action.for);
        else if (action.do === 'connection') Object.assign(mailbox, action);
        else if (action.do === 'more') void feed.loadMore();
        else if (action.do === 'refresh') feed.refresh();
        else if (action.do === 'focus') mailbox.events?.shown();
        else if (action.do === 'change') feed.refreshAccount(action.at % 2 ? 'a' : 'b');
        else if (action.do === 'download') {
          mailbox.archive = mailbox.messages;
          mailbox.events?.archiveChanged();
        } else if (action.do === 'arrive') arrive(action.at % 2 ? 'a' : 'b');
        else if (action.do === 'restore') {
          // The server's backup lacks the newest letters, and new ones get their numbers.
          lastUid -= action.at % 12;
          mailbox.messages = mailbox.messages.filter(({ uid }) => uid <= lastUid);
          for (let count = action.at % 7; count > 0; count -= 1) arrive(count % 3 ? 'a' : 'b');
        } else {
          const target = mailbox.messages[action.at % mailbox.messages.length];
          if (!target) continue;
          const others = mailbox.messages.filter((message) => message !== target);
          mailbox.messages = action.do === 'read' ? [...others, { ...target, read: true }] : others;
          if (action.do === 'archive') {
            const key = messageKey(target);
            feed.update((shown) => shown.filter((message) => messageKey(message) !== key));
          }
        }
        const keys = mailbox.feed.messages.map(messageKey);
        expect(new Set(keys).size).toBe(keys.length);
      }

      Object.assign(mailbox, { latency: 2, failing: false, offline: false });
      await mailbox.time.pass(400_000);
      const facts = (list: typeof mailbox.messages) =>
        // If many letters came at once, a row below them may keep its old letter until the pages between are loaded.
        new Set(
          list.map(({ uid, messageId, read }) => [uid, mailbox.feed.hasMore || messageId, read].join()),
        );
      const expectTruth = () => {
        const { cursor, messages } = mailbox.feed;
        const reached = mailbox.messages.filter(
          ({ accountId, uid }) => uid >= (cursor?.[accountId]?.beforeUid ?? 0),
        );
        expect([...facts(reached).difference(facts(messages))], 'lost').toEqual([]);
        expect([...facts(messages).difference(facts(mailbox.messages))], 'shown but gone').toEqual([]);
      };
      expectTruth();
      while (mailbox.feed.hasMore) {
        void feed.loadMore();
        await mailbox.time.pass(100);
      }
      expectTruth();
      expect(mailbox.feed.messages).toHaveLength(mailbox.messages.length);
      feed.close();
    }),
    { numRuns: 200 },
  );
});

test('a refresh keeps the loaded pages and the position of the next one', async () => {
  const mailbox = new SimulatedInboxes('a');
  mailbox.messages = Array.from({ length: 20 }, (_, index) => listedMessage(index + 1));
  const feed = openInbox(mailbox);
  await mailbox.time.pass(100);
  for (let page = 0; page < 2; page += 1) {
    void feed.loadMore();
    await mailbox.time.pass(100);
  }
  expect(uids(mailbox)).toHaveLength(12);
  mailbox.messages.push(listedMessage(21));
  feed.refresh();
  await mailbox.time.pass(100);
  expect(uids(mailbox)).toHaveLength(13);
  expect(mailbox.feed.cursor?.a?.beforeUid).toBe(9);
});

test('the next page is shown even if a refresh is running or a letter is read meanwhile', async () => {
  const mailbox = new SimulatedInboxes('a');
  mailbox.messages = Array.from({ length: 20 }, (_, index) => listedMessage(index + 1));
  const feed = openInbox(mailbox);
  await mailbox.time.pass(100);
  feed.refresh();
  void feed.loadMore();
  await mailbox.time.pass(100);
  expect(uids(mailbox)).toHaveLength(8);
  void feed.loadMore();
  feed.update((messages) => messages.map((message) => ({ ...message, read: true })));
  await mailbox.time.pass(100);
  expect(uids(mailbox)).toHaveLength(12);
});

test("the exact size of a conversation is kept while it fits the server's minimum", () => {
  const exact = { ...listedMessage(1), threadCount: 3, threadCountPartial: false };
  const answer = (threadCount: number) => [{ ...listedMessage(1), threadCount, threadCountPartial: true }];
  expect(keepUnchanged([exact], answer(3))).toEqual([exact]);
  expect(keepUnchanged([exact], answer(4))).toEqual(answer(4));
});

test.each([{ threadCount: 3, threadCountPartial: true }, {}])(
  'a conversation has its exact size once it is stored here, even if the server reports %o',
  async (told) => {
    const mailbox = new SimulatedInboxes('a');
    mailbox.messages = [listedMessage(1, told)];
    const feed = openInbox(mailbox);
    await mailbox.time.pass(100);
    mailbox.archive = [listedMessage(1, { threadCount: 3, threadCountPartial: false })];
    mailbox.events?.archiveChanged();
    await mailbox.time.pass(3_000);
    const exact = [{ threadCount: 3, threadCountPartial: false }];
    expect(mailbox.feed.messages).toMatchObject(exact);
    feed.refresh();
    await mailbox.time.pass(100);
    expect(mailbox.feed.messages).toMatchObject(exact);
  },
);

test('polls slow down while the server fails, stop while the window is hidden, and recover', async () => {
  const mailbox = new SimulatedInboxes('a');
  openInbox(mailbox);
  await mailbox.time.pass(100);
  mailbox.failing = true;
  const live = () => mailbox.requests.filter(({ cacheOnly }) => !cacheOnly).length;
  const polled = async (duration: number) => {
    const before = live();
    await mailbox.time.pass(duration);
    return live() - before;
  };
  expect([await polled(30_000), await polled(59_000), await polled(2_000), await polled(118_000)]).toEqual([
    1, 0, 1, 0,
  ]);
  expect(mailbox.feed.errors).toEqual([{ message: 'Нет связи' }]);
  Object.assign(mailbox, { failing: false, hidden: true });
  expect(await polled(600_000)).toBe(0);
  mailbox.hidden = false;
  mailbox.events?.shown();
  await mailbox.time.pass(100);
  expect(mailbox.feed.errors).toEqual([]);
  expect(await polled(30_000)).toBe(1);
});

test("a local change isn't undone by an earlier answer, and a new refresh follows", async () => {
  const mailbox = new SimulatedInboxes('a');
  mailbox.messages = [listedMessage(1), listedMessage(2)];
  const feed = openInbox(mailbox);
  await mailbox.time.pass(100);
  mailbox.latency = 1000;
  feed.refresh();
  await mailbox.time.pass(700);
  feed.update((messages) => messages.map((message) => ({ ...message, read: true })));
  mailbox.messages = mailbox.messages.map((message) => ({ ...message, read: true }));
  const requests = mailbox.requests.length;
  await mailbox.time.pass(400);
  expect(mailbox.feed.messages.every(({ read }) => read)).toBe(true);
  expect(mailbox.requests.length).toBe(requests + 1);
});

test('offline, letters that were moved back appear at once, but no others from the stored list', async () => {
  const mailbox = new SimulatedInboxes('a');
  mailbox.messages = [listedMessage(1)];
  const feed = openInbox(mailbox);
  await mailbox.time.pass(100);
  mailbox.offline = true;
  mailbox.archive = [listedMessage(1), listedMessage(2)];
  mailbox.moved = [listedMessage(3)];
  feed.refreshAccount('a');
  await mailbox.time.pass(100);
  expect(uids(mailbox)).toEqual([3, 1]);
});

test("a refused change in another mailbox doesn't prevent the list from loading", async () => {
  const mailbox = new SimulatedInboxes('a');
  mailbox.messages = [listedMessage(1)];
  const feed = openInbox(mailbox);
  feed.restoreAccount('elsewhere');
  await mailbox.time.pass(100);
  expect(uids(mailbox)).toEqual([1]);
});

test('after a change only its account is refreshed, and the others are still polled in time', async () => {
  const mailbox = new SimulatedInboxes('a', 'b');
  mailbox.messages = [listedMessage(1), listedMessage(2, { accountId: 'b' })];
  const feed = openInbox(mailbox);
  await mailbox.time.pass(100);
  const { length } = mailbox.requests;
  mailbox.messages.push(listedMessage(3, { accountId: 'b' }));
  for (let second = 0; second < 40; second += 1) {
    feed.refreshAccount('b');
    feed.refreshAccount('elsewhere');
    await mailbox.time.pass(1_000);
    expect(uids(mailbox)).toEqual([3, 2, 1]);
  }
  const asked = mailbox.requests.slice(length).map(({ accountId = 'all' }) => accountId);
  expect(asked.filter((account) => account !== 'b')).toEqual(['all']);
});

test("a change refused while the list is loading doesn't hide other mailboxes", async () => {
  const mailbox = new SimulatedInboxes('a', 'b');
  mailbox.messages = [listedMessage(1), listedMessage(2, { accountId: 'b' })];
  const feed = openInbox(mailbox);
  feed.restoreAccount('a');
  await mailbox.time.pass(100);
  expect(uids(mailbox)).toEqual([2, 1]);
});

test('a message being moved is replaced by its real row and never reported as deleted', async () => {
  const mailbox = new SimulatedInboxes('a');
  const provisional = listedMessage(900_001, { uidValidity: '0', messageId: '<moved@example.test>' });
  mailbox.messages = [listedMessage(1), provisional];
  mailbox.archive = mailbox.messages;
  const feed = openInbox(mailbox);
  await mailbox.time.pass(100);
  const real = listedMessage(2, { messageId: '<moved@example.test>' });
  mailbox.messages = [listedMessage(1), real];
  const { length } = mailbox.requests;
  feed.findMoved(['a']);
  expect(mailbox.requests).toHaveLength(length);
  feed.findMoved();
  await mailbox.time.pass(100);
  expect(mailbox.feed.replaced.get(messageKey(provisional))?.uid).toBe(2);
  expect(mailbox.feed.removedKeys.has(messageKey(provisional))).toBe(false);
});

test('a long list is checked part by part until all of it is covered', async () => {
  const mailbox = new SimulatedInboxes('a');
  mailbox.pageSize = 600;
  mailbox.messages = Array.from({ length: 600 }, (_, index) => listedMessage(600 - index));
  openInbox(mailbox);
  await mailbox.time.pass(100_000);
  const windows = mailbox.requests.flatMap(({ verifyMessages }) =>
    verifyMessages ? [[verifyMessages[0]?.uid, verifyMessages.length, verifyMessages.at(-1)?.uid]] : [],
  );
  // Newest first: entry 1 is UID 600.
  expect(windows.slice(0, 3)).toEqual([
    [600, 512, 89],
    [88, 512, 177],
    [176, 512, 265],
  ]);
});
