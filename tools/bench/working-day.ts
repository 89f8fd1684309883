import { setTimeout as delay } from 'node:timers/promises';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { messagePlace } from '../../shared/mail/message.ts';
import { notices } from '../../tests/sample-mail/notices.ts';
import { anna, studio } from '../../tests/sample-mail/people.ts';
import { syncAccount } from '../sandbox/sync-account.ts';
import { callBridge, type Input } from '../sandbox/window-access.ts';
import { FOLDERS, folderName, startWithLargeMailbox } from './large-mailbox.ts';
import type { Measurement } from './measurement.ts';
import { median } from './median.ts';
import { memory } from './memory.ts';

const MINUTES = 30;
const REST_MINUTES = 10;
const LOOK_MS = 2_000;
const BETWEEN_ACTIONS_MS = 1_000;
const QUERIES = ['стеллаж', 'билетов', 'аннигиляция', 'Поступление', 'ъъ'];

/** Measures the main process's memory after a thousand actions in a large mailbox and those of all devices. */
export async function workingDay(): Promise<Measurement[]> {
  const sandbox = await startWithLargeMailbox();
  const { imap, page } = sandbox;
  await callBridge(page, 'syncAuth', { mode: 'login', ...syncAccount });
  await callBridge(page, 'syncRunAuto');
  await callBridge(page, 'setMailArchivePaused', false);
  const { accounts } = await callBridge(page, 'getState');
  const accountId = accounts.find(({ email }) => email === anna.address)?.id ?? '';
  const list = async (query: Input<'listMessages'>[0]): Promise<MessageSummary[]> => {
    const request = { accountId, cursor: {}, preferLive: true, ...query };
    // A refresh by the page itself sometimes cancels this request.
    const listing = await callBridge(page, 'listMessages', request).catch(() => undefined);
    return listing?.messages ?? [];
  };
  const refOf = (message: MessageSummary) => ({
    accountId: message.accountId,
    ...messagePlace(message),
  });

  const actions: ((turn: number) => Promise<unknown>)[] = [
    (turn) => imap.addMessages(anna.address, 'INBOX', notices(1 + (turn % 4), new Date())),
    async () => {
      for (const message of (await list({ folder: 'INBOX' })).slice(0, 3)) {
        await callBridge(page, 'readMessage', refOf(message));
        await callBridge(page, 'listThread', refOf(message));
      }
    },
    async (turn) => {
      const { id = '' } = accounts[turn % accounts.length] ?? {};
      const [message] = await list({ accountId: id, folder: 'INBOX' });
      if (message) await callBridge(page, 'readMessage', refOf(message));
    },
    async (turn) => {
      const [from, to] = [folderName(1 + (turn % FOLDERS)), folderName(1 + ((turn * 7) % FOLDERS))];
      const messages = (await list({ folder: from, exactFolder: true })).slice(0, 20);
      if (messages.length === 0) return;
      const moves = messages.map((summary) => ({ ...refOf(summary), summary, destination: to }));
      await callBridge(
        page,
        'batchMessages',
        moves.map((move) => ({ ...move, action: 'move' })),
      );
    },
    (turn) => list({ allFolders: true, query: QUERIES[turn % QUERIES.length] ?? '' }),
    (turn) => list({ allFolders: true, query: QUERIES[turn % QUERIES.length] ?? '', cacheOnly: true }),
    async (turn) => {
      const letter = { accountId, to: studio.address, subject: `Отчёт ${turn}`, text: 'Всё готово.' };
      const { id, revision } = await callBridge(page, 'saveDraft', letter);
      await callBridge(page, 'sendMessage', { ...letter, draftId: id, ...(revision && { revision }) });
    },
  ];

  const held: number[] = [];
  const watch = setInterval(async () => held.push(await memory(sandbox)), LOOK_MS);
  const end = performance.now() + MINUTES * 60_000;
  for (let turn = 0; performance.now() < end; turn += 1) {
    await actions[turn % actions.length]?.(turn);
    await delay(BETWEEN_ACTIONS_MS);
  }
  const working = Math.max(...held);
  await delay(REST_MINUTES * 60_000);
  clearInterval(watch);
  const atRest = median(held.slice(-30));
  await sandbox.close();
  return [
    { name: 'most memory of the main process in a working day', value: working, unit: 'MB', goal: 200 },
    { name: `the same ${REST_MINUTES} minutes later`, value: atRest, unit: 'MB', goal: 150 },
  ];
}
