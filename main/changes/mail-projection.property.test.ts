import fc from 'fast-check';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { CursorListing, MailActionKind } from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { errorCode } from '../../shared/user-error.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { SimulatedMailbox } from '../../tests/simulated-mailbox.ts';
import type { BatchInput } from '../mail/access/mail-access.ts';
import { emptyListing } from '../mailbox/merged-listing.ts';
import { createMailMutationQueue } from './mail-mutation-queue.ts';
import { projectMessages } from './mail-projection.ts';

const server = { host: 'localhost', port: 993, secure: true };
const login = { username: 'anna', imap: server, smtp: server };
const identity = { id: 'a', email: 'anna@example.org', displayName: 'Анна' };
const ownAccount: MailAccount = { ...identity, ...login, provider: 'custom', password: 'secret' };
const connectedAccount: MailAccount = {
  ...identity,
  ...login,
  provider: 'gmail',
  oauth: { clientId: 'c' },
  cloudConnection: { id: 'c', ownerId: 'o', status: 'connected', revision: 1 },
};

type Step =
  | { do: 'flag' | 'move'; folder: number; message: number; to: number; stale: boolean }
  | { do: 'bulk'; folder: number; to: number }
  | { do: 'create' | 'rename' | 'nest' | 'delete'; folder: number; to: number }
  | { do: 'work'; jobs: number }
  | { do: 'leaveBehind'; job: number }
  | { do: 'restart' }
  | { do: 'loseAnswer' }
  | { do: 'crash' };

const index = fc.nat(20);
const step: fc.Arbitrary<Step> = fc.oneof(
  {
    weight: 6,
    arbitrary: fc.record({
      do: fc.constantFrom('flag', 'move'),
      folder: index,
      message: index,
      to: index,
      stale: fc.boolean(),
    }),
  },
  { weight: 2, arbitrary: fc.record({ do: fc.constant('bulk'), folder: index, to: index }) },
  {
    weight: 4,
    arbitrary: fc.record({
      do: fc.constantFrom('create', 'rename', 'nest', 'delete'),
      folder: index,
      to: index,
    }),
  },
  { weight: 3, arbitrary: fc.record({ do: fc.constant('work'), jobs: fc.nat(4) }) },
  { weight: 1, arbitrary: fc.record({ do: fc.constant('leaveBehind'), job: index }) },
  {
    weight: 1,
    arbitrary: fc.constantFrom<Step>({ do: 'restart' }, { do: 'loseAnswer' }, { do: 'crash' }),
  },
);

/** The expected state: the names of each folder's messages, and the flags of each message. */
class Expectation {
  folders = new Map<string, string[]>();
  flags = new Map<string, { read: boolean; starred: boolean }>();

  constructor(mailbox: SimulatedMailbox) {
    for (const [path, { messages }] of mailbox.folders) {
      this.folders.set(
        path,
        messages.map(({ name }) => name),
      );
      for (const { name, read, starred } of messages) this.flags.set(name, { read, starred });
    }
  }

  move(name: string, to: string): void {
    for (const [path, names] of this.folders)
      this.folders.set(
        path,
        names.filter((other) => other !== name),
      );
    this.folders.get(to)?.push(name);
  }

  rename(path: string, newPath: string): void {
    for (const [other, names] of [...this.folders]) {
      if (other !== path && !other.startsWith(`${path}/`)) continue;
      this.folders.delete(other);
      this.folders.set(newPath + other.slice(path.length), names);
    }
  }

  /** Has the same form as the result of `describe` for the actual folders. */
  describe(): Record<string, string[]> {
    return sorted([...this.folders].map(([path, names]) => [path, names.map((name) => this.#line(name))]));
  }

  #line(subject: string): string {
    return line({ subject, read: false, starred: false, ...this.flags.get(subject) });
  }
}

const line = ({ subject, read, starred }: Pick<MessageSummary, 'subject' | 'read' | 'starred'>) =>
  `${subject}${read ? ' read' : ''}${starred ? ' starred' : ''}`;
const sorted = (folders: [string, string[]][]) =>
  Object.fromEntries(folders.map(([path, lines]): [string, string[]] => [path, lines.toSorted()]).toSorted());

/** Simulates a user who acts on the shown listings while the server is only reachable at times. */
async function play(steps: Step[], uids: SimulatedMailbox['uids']): Promise<void> {
  const account = uids === 'stable' ? connectedAccount : ownAccount;
  const mailbox = new SimulatedMailbox(account, uids);
  mailbox.add('INBOX', ['один', 'два', 'три', 'четыре']);
  mailbox.add('Дела', ['пять', 'шесть']);
  mailbox.add('Дела/Счета', ['семь']);
  mailbox.add('Архив');
  const expected = new Expectation(mailbox);
  const store = createProfileInMemory({ accounts: [account] });
  const earlier = new Map<string, MessageSummary[]>();
  let allowed = 0;
  let accident: 'loseAnswer' | 'crash' | undefined;
  let uncertain = false;
  let queue = start();

  function start() {
    return createMailMutationQueue({
      ...store,
      server: mailbox,
      requireAnswer: () => Promise.reject(new Error('offline')),
      describeError: String,
      changed: () => {},
      folderSettled: () => {},
      async execute(_account, { operation, input }) {
        if (allowed === 0) throw Object.assign(new Error('offline'), { code: 'ECONNREFUSED' });
        allowed -= 1;
        const result = await mailbox[operation](account, input as never);
        uncertain = accident !== undefined;
        if (accident === 'crash') {
          store.failure = new Error('killed');
          allowed = 0;
        }
        if (accident === 'loseAnswer') {
          accident = undefined;
          throw new Error('connection lost');
        }
        return result as object;
      },
    });
  }

  async function restart() {
    await queue.stop();
    queue = start();
  }

  async function work(jobs: number) {
    allowed = jobs;
    for (let left = jobs; left > 0 && queue.status(await store.load()).pending > 0; left -= 1) {
      queue.serverAnswered(account);
      await vi.advanceTimersByTimeAsync(250);
    }
    allowed = 0;
    if (accident !== 'crash' || !uncertain) return;
    accident = undefined;
    await restart();
    await work(1);
  }

  /** The server hasn't carried out this change for so long that the later ones no longer wait for it. */
  async function leaveBehind(index: number) {
    await store.mutate(({ mailMutations = [] }) => {
      const pending = mailMutations.filter(({ appliedAt }) => appliedAt === undefined);
      const retryPause = 900_000;
      const state = { heldUpFor: retryPause, retryPause, retryAt: Date.now() + retryPause, mustWait: true };
      Object.assign(pending[index % pending.length] ?? {}, state);
    });
  }

  async function folders(): Promise<string[]> {
    const profile = await store.load();
    const waits = queue
      .jobsFor(profile, account)
      .some((job) => job.folderChange && job.appliedAt === undefined);
    if (!waits) queue.rememberFolders(account, await mailbox.listFolders());
    return queue.foldersFor(profile, account).map(({ path }) => path);
  }

  async function list(folder: string): Promise<MessageSummary[]> {
    const profile = await store.load();
    const path = queue.listingFolder(profile, account, folder);
    const page = path === null ? { messages: [] } : await mailbox.listMessages(account, { folder: path });
    const listing: CursorListing = { ...emptyListing(), messages: page.messages };
    const request = { folder, exactFolder: true, cursor: {} };
    return projectMessages(listing, request, [account], profile, queue).messages;
  }

  async function listEverything(): Promise<string[]> {
    const profile = await store.load();
    const pages = await Promise.all(
      [...mailbox.folders.keys()].map((folder) => mailbox.listMessages(account, { folder })),
    );
    const listing: CursorListing = { ...emptyListing(), messages: pages.flatMap(({ messages }) => messages) };
    const request = { allFolders: true, cursor: {} };
    return projectMessages(listing, request, [account], profile, queue).messages.map(line).toSorted();
  }

  async function listed(): Promise<Record<string, string[]>> {
    const entries: [string, string[]][] = [];
    for (const path of await folders()) {
      const messages = await list(path);
      earlier.set(path, messages);
      entries.push([path, messages.map(line)]);
    }
    expect(await listEverything()).toEqual(entries.flatMap(([, lines]) => lines).toSorted());
    return sorted(entries);
  }

  async function changeMessages(messages: MessageSummary[], to: string | undefined, star: boolean) {
    for (const group of Map.groupBy(
      messages,
      ({ folder, uidValidity }) => `${folder} ${uidValidity}`,
    ).values()) {
      const [{ folder = '', uidValidity = '' } = {}] = group;
      const summaries = new Map(group.map((message) => [message.uid, message]));
      const changes = star ? { starred: true } : { read: true };
      const action: MailActionKind = to !== undefined ? 'move' : star ? 'star' : 'read';
      const input = {
        folder,
        uidValidity,
        uids: [...summaries.keys()],
        action,
        ...(to !== undefined && { destination: to }),
      } satisfies BatchInput;
      await queue.queueMessages(account, 'batchMessages', input, {
        summaries,
        ...(to === undefined ? { changes } : { target: to }),
      });
      for (const { subject } of group) {
        if (to !== undefined) expected.move(subject, to);
        else
          expected.flags.set(subject, {
            read: false,
            starred: false,
            ...expected.flags.get(subject),
            ...changes,
          });
      }
    }
  }

  async function take(step: Step): Promise<void> {
    if (step.do === 'work') return work(step.jobs);
    if (step.do === 'restart') return restart();
    if (step.do === 'leaveBehind') return leaveBehind(step.job);
    if (step.do === 'loseAnswer' || step.do === 'crash') {
      accident = step.do;
      return;
    }
    const paths = await folders();
    const path = paths[step.folder % paths.length] ?? '';
    const other = paths[step.to % paths.length] ?? '';
    if (step.do === 'bulk' || step.do === 'flag' || step.do === 'move') {
      const shown = (step.do !== 'bulk' && step.stale && earlier.get(path)) || (await list(path));
      const chosen =
        step.do === 'bulk' ? shown : shown.slice(step.message % Math.max(shown.length, 1)).slice(0, 1);
      const alive = new Set([...expected.folders.values()].flat());
      const messages = chosen.filter(
        ({ subject }) => alive.has(subject) && !expected.folders.get(other)?.includes(subject),
      );
      await changeMessages(
        messages,
        step.do === 'flag' || other === path ? undefined : other,
        step.to % 2 === 0,
      );
      return;
    }
    const name = ['Новая', 'Старая', 'Счета'][step.to % 3] ?? '';
    if (step.do === 'create') {
      const { path: created } = await queue.queueFolder(account, 'createMailFolder', {
        name,
        ...(step.folder % 2 ? { parentPath: path } : {}),
      });
      expected.folders.set(created ?? '', []);
    } else if (step.do === 'delete') {
      await queue.queueFolder(account, 'deleteMailFolder', { path });
      expected.folders.delete(path);
    } else {
      const { path: renamed } =
        step.do === 'rename'
          ? await queue.queueFolder(account, 'renameMailFolder', { path, name })
          : await queue.queueFolder(account, 'moveMailFolder', { path, parentPath: other });
      expected.rename(path, renamed ?? '');
    }
  }

  for (const step of steps) {
    await take(step).catch((error) => {
      const code = errorCode(error) ?? '';
      if (uncertain && code === 'FOLDER_MISSING') return;
      if (!['VALIDATION', 'MAIL_MUTATION_REFERENCE'].includes(code)) throw error;
    });
    if (!uncertain) expect(await listed()).toEqual(expected.describe());
  }
  accident = undefined;
  while (queue.status(await store.load()).pending > 0) {
    await work(10);
    vi.setSystemTime(Date.now() + 60_000);
  }
  expect(queue.status(await store.load())).toEqual({ pending: 0, failed: 0 });
  expect(await listed()).toEqual(expected.describe());
  await queue.stop();
  expect(new Expectation(mailbox).describe()).toEqual(expected.describe());
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] });
});
afterEach(() => {
  vi.useRealTimers();
});

/** The page marks a letter under the place of an earlier move, while a second move is already queued. */
const movedOnBeforeMarked: Step[] = [
  { do: 'move', folder: 0, message: 0, to: 10, stale: false },
  { do: 'crash' },
  { do: 'work', jobs: 2 },
  { do: 'move', folder: 2, message: 0, to: 0, stale: false },
  { do: 'flag', folder: 2, message: 15, to: 1, stale: true },
];

test.each(['told', 'untold', 'stable'] as const)(
  'listings show at once what the server has later (new UIDs: %s)',
  async (uids) => {
    await fc.assert(
      fc.asyncProperty(fc.array(step, { maxLength: 14 }), (steps) => play(steps, uids)),
      { numRuns: Number(process.env.RUNS ?? 150), examples: [[movedOnBeforeMarked]] },
    );
  },
);
