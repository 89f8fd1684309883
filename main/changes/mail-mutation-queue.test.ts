import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { testMessage } from '../../tests/test-message.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import type { ExecuteMutation } from './mail-mutation.ts';
import { createMailMutationQueue } from './mail-mutation-queue.ts';

const accounts = ['a', 'b', 'c', 'd', 'e'].map((id) =>
  validateAccount({ id, provider: 'mailru', email: `${id}@mail.ru`, password: 'x' }),
);

function open(
  execute: ExecuteMutation,
  store = createProfileInMemory({ accounts }),
  requireAnswer = async () => {},
) {
  const queue = createMailMutationQueue({
    ...store,
    execute,
    describeError: String,
    changed: () => {},
    folderSettled: () => {},
    server: { listFolders: async () => [], listMessages: async () => ({ messages: [], next: null }) },
    requireAnswer,
  });
  const star = (id: string, uid = 1) => {
    const account = accounts.find((account) => account.id === id);
    if (!account) throw new Error(`There is no account ${id}.`);
    const input = { folder: 'INBOX', uidValidity: '7', uid, starred: true };
    return queue.queueMessages(account, 'updateFlags', input, { changes: { starred: true } });
  };
  return { queue, store, star, pending: async () => queue.status(await store.load()).pending };
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] });
});
afterEach(() => {
  vi.useRealTimers();
});

test('a failed change is retried after growing pauses and delays only later ones of its mailbox', async () => {
  const start = Date.now();
  const runs: string[] = [];
  const execute: ExecuteMutation = async (account, { input }) => {
    runs.push(`${account.id}${'uid' in input ? input.uid : ''} ${Math.round((Date.now() - start) / 1000)}`);
    if (account.id === 'a') {
      throw Object.assign(new Error('offline'), runs.length > 4 && { retryAfterMs: 60_000 });
    }
    return { ok: true };
  };
  const { queue, star } = open(execute, undefined, () => Promise.reject(new Error('offline')));
  await star('a', 1);
  await star('a', 2);
  await star('b');
  await vi.advanceTimersByTimeAsync(80_000);
  expect(runs).toEqual(['a1 0', 'b1 0', 'a1 2', 'a1 6', 'a1 14', 'a1 74']);
  await vi.advanceTimersByTimeAsync(7_200_000);
  const [last = '', previous = ''] = runs.toReversed();
  expect(Number(last.split(' ')[1]) - Number(previous.split(' ')[1])).toBe(900);
  await queue.stop();
});

test('after an attempt that has moved some of the letters, the pauses begin anew', async () => {
  const start = Date.now();
  const runs: number[] = [];
  const { queue, star } = open(async () => {
    runs.push(Math.round((Date.now() - start) / 1000));
    if (runs.length < 7) throw new UserError('', runs.length === 4 ? { code: 'MOVE_UNFINISHED' } : {});
  });
  await star('a');
  await vi.advanceTimersByTimeAsync(80_000);
  expect(runs).toEqual([0, 2, 6, 14, 16, 20, 28]);
  await queue.stop();
});

test('a change that is never carried out holds up the next one for minutes, and is given up after days', async () => {
  const { queue, store, star } = open(async (_account, { input }) => {
    if ('uid' in input && input.uid === 1) throw new UserError('', { code: 'MAIL_MUTATION_PENDING' });
  });
  await star('a', 1);
  await star('a', 2);
  await vi.advanceTimersByTimeAsync(600_000);
  const status = async () => queue.status(await store.load());
  expect(await status()).toMatchObject({ pending: 2, failed: 0 });
  await vi.advanceTimersByTimeAsync(600_000);
  expect(await status()).toMatchObject({ pending: 1, failed: 0 });
  // The computer sleeps for a week. Only attempts that the server has answered count.
  vi.setSystemTime(Date.now() + 7 * 86_400_000);
  await vi.advanceTimersByTimeAsync(2 * 86_400_000);
  expect(await status()).toMatchObject({ pending: 1, failed: 0 });
  await vi.advanceTimersByTimeAsync(86_400_000);
  expect(await status()).toMatchObject({ pending: 0, failed: 1 });
  await queue.stop();
});

test('a read letter lowers the unread count once, even before the sync service confirms it', async () => {
  const answers = [new UserError('Изменение принято.', { code: 'MAIL_MUTATION_PENDING' })];
  const { queue, store, pending } = open(async () => {
    const accepted = answers.pop();
    if (accepted) throw accepted;
  });
  const [account] = accounts as [MailAccount];
  const unread = async (told: number) =>
    queue.inboxUnread(await store.load(), account, told, performance.now());
  expect(await unread(5)).toBe(5);
  const input = { folder: 'INBOX', uidValidity: '7', uid: 1, read: true };
  const summaries = new Map([[1, testMessage(1)]]);
  await queue.queueMessages(account, 'updateFlags', input, { changes: { read: true }, summaries });
  await vi.advanceTimersByTimeAsync(1_000);
  expect([await pending(), await unread(4)]).toEqual([1, 4]);
  await vi.advanceTimersByTimeAsync(5_000);
  expect([await pending(), await unread(4)]).toEqual([0, 4]);
  await queue.stop();
});

test('changes of four mailboxes run at a time, those of each mailbox in order', async () => {
  const running = new Set<string>();
  const done: string[] = [];
  const { queue, star, pending } = open(async ({ id }, { input }) => {
    expect(running.has(id)).toBe(false);
    running.add(id);
    expect(running.size).toBeLessThanOrEqual(4);
    await new Promise((resolve) => setTimeout(resolve, 1000));
    running.delete(id);
    done.push(`${id}${'uid' in input ? input.uid : ''}`);
  });
  for (const uid of [1, 2]) for (const { id } of accounts) await star(id, uid);
  await vi.advanceTimersByTimeAsync(300);
  expect([...running]).toEqual(['a', 'b', 'c', 'd']);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await pending()).toBe(0);
  expect(accounts.every(({ id }) => done.indexOf(`${id}1`) < done.indexOf(`${id}2`))).toBe(true);
  await queue.stop();
});

test('a completed change is recorded even if the program ends or the disk is full for a while', async () => {
  const runs: number[] = [];
  const execute: ExecuteMutation = async (_account, { input }) => {
    runs.push('uid' in input ? input.uid : 0);
    await new Promise((resolve) => setTimeout(resolve, 1000));
  };
  const { queue, star, store, pending } = open(execute);
  await star('a', 1);
  await star('a', 2);
  store.failure = new Error('The disk is full.');
  await vi.advanceTimersByTimeAsync(7_000);
  expect([runs, await pending()]).toEqual([[1, 2], 1]);
  const stopped = queue.stop();
  await vi.advanceTimersByTimeAsync(1_000);
  await stopped;
  expect(await pending()).toBe(0);

  const next = open(execute, store);
  next.queue.wake();
  await vi.advanceTimersByTimeAsync(130_000);
  expect(runs).toEqual([1, 2]);
  expect((await store.load()).mailMutations).toEqual([]);
  await next.queue.stop();
});

test.each([
  ['set back by a year', -365],
  ['set forward by a year', 365],
])('a clock that is %s neither delays a change nor keeps it in lists longer', async (_, days) => {
  const DAY = 86_400_000;
  const failures = [new Error('busy')];
  const { queue, star, store, pending } = open(async () => {
    const failure = failures.pop();
    if (failure) throw failure;
  });
  const account = accounts[0] as (typeof accounts)[0];
  await star('a', 1);
  await vi.advanceTimersByTimeAsync(100);
  vi.setSystemTime(Date.now() + days * DAY);
  await vi.advanceTimersByTimeAsync(61_000);
  expect(await pending()).toBe(0);

  vi.setSystemTime(Date.now() + days * DAY);
  expect(queue.jobsFor(await store.load(), account)).toEqual([]);
  await queue.stop();
});

test('a pause of two months requested by the server is respected without busy waiting', async () => {
  const DAY = 86_400_000;
  const runs: number[] = [];
  const store = createProfileInMemory({ accounts });
  const load = vi.spyOn(store, 'load');
  const { queue, star } = open(async () => {
    runs.push(Date.now());
    if (runs.length === 1) throw Object.assign(new Error('busy'), { retryAfterMs: 60 * DAY });
  }, store);
  await star('a');
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(load.mock.calls.length).toBeLessThan(70);
  vi.setSystemTime(Date.now() + 59 * DAY);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(runs).toHaveLength(1);
  vi.setSystemTime(Date.now() + DAY);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(runs).toHaveLength(2);
  await queue.stop();
});
