import { mkdtemp, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createVault } from '../../main/accounts/vault.ts';
import { createMailMutationQueue } from '../../main/changes/mail-mutation-queue.ts';
import { createProfileStore } from '../../main/profile/profile-store.ts';
import type { MutationSummary } from '../../shared/mail/message.ts';
import { createSecretsInMemory } from '../../tests/secrets-in-memory.ts';
import { testAccount } from '../../tests/test-account.ts';
import { duration } from './duration.ts';
import type { Measurement } from './measurement.ts';
import { median } from './median.ts';

const CHANGES = 5_000;
/** The page sends bulk actions in parts of this size. */
const MESSAGES_PER_ACTION = 1_000;
const MAX_PROFILE_BYTES = 12_000_000;
const RUNS = 15;
const account = testAccount(
  { email: 'anna@velmora.test', password: 'secret' },
  { host: 'localhost', port: 993 },
);

/** The summary of an ordinary Russian message, which the page sends with every change. */
const summary: MutationSummary = {
  subject: 'Договор аренды зала на сентябрь: правки юриста и счёт',
  from: { name: 'Екатерина Соколова', address: 'e.sokolova@velmora.test' },
  to: [{ name: 'Анна', address: 'anna@velmora.test' }],
  date: '2026-07-01T09:30:00.000Z',
  preview: 'Добрый день! Отправляю договор с правками, посмотрите, пожалуйста, пункты 4 и 7. '
    .repeat(3)
    .slice(0, 240),
  read: false,
  starred: false,
  hasAttachments: true,
  messageId: '<6f1d0c9e-7d4b-4c55-9e0f-2f6f3f0c1a7b@velmora.test>',
};

/** Measures adding a change while thousands wait for their server, compared with an empty queue. */
export async function oneMoreChange(): Promise<Measurement> {
  const value = (await changeProfile(CHANGES)).milliseconds;
  const yardstick = (await changeProfile(0)).milliseconds;
  return { name: `one more change with ${CHANGES} queued`, value, yardstick };
}

/** Measures the size of a profile with thousands of queued changes, compared with the maximum. */
export async function queuedProfileSize(): Promise<Measurement> {
  const value = (await changeProfile(CHANGES)).kilobytes;
  return {
    name: `profile with ${CHANGES} queued changes`,
    value,
    unit: 'kB',
    goal: MAX_PROFILE_BYTES / 1000,
  };
}

async function changeProfile(queued: number): Promise<{ milliseconds: number; kilobytes: number }> {
  const directory = await mkdtemp(join(tmpdir(), 'velmora-bench-'));
  try {
    const path = join(directory, 'accounts.vault');
    const vault = createVault({ path, secrets: createSecretsInMemory(), maxBytes: MAX_PROFILE_BYTES });
    const store = createProfileStore({ vault });
    await store.mutate((profile) => {
      profile.accounts = [account];
    });
    const queue = createMailMutationQueue({
      ...store,
      describeError: String,
      changed: () => {},
      folderSettled: () => {},
      server: { listFolders: async () => [], listMessages: async () => ({ messages: [], next: null }) },
      requireAnswer: async () => {},
      execute: () => Promise.reject(Object.assign(new Error(), { code: 'ECONNREFUSED' })),
    });
    const queueNext = (first: number, count: number) => {
      const uids = Array.from({ length: count }, (_, index) => first + index);
      const summaries = new Map(uids.map((uid) => [uid, summary]));
      const input = { folder: 'INBOX', uidValidity: '1751362200', uids, action: 'trash' } as const;
      return queue.queueMessages(account, 'batchMessages', input, { summaries, target: 'Корзина' });
    };
    for (let uid = 1; uid <= queued; uid += MESSAGES_PER_ACTION) await queueNext(uid, MESSAGES_PER_ACTION);

    const times: number[] = [];
    for (let run = 0; run < RUNS; run += 1) {
      times.push(await duration(() => queueNext(queued + run + 1, 1)));
    }
    await queue.stop();
    return { milliseconds: median(times), kilobytes: (await stat(path)).size / 1000 };
  } finally {
    await rm(directory, { recursive: true });
  }
}
